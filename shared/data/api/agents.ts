import { z } from 'zod'

import { type Agent, type AgentWorkspace, UpdateAgentSchema } from '../agent'
import { answer, type ApiTable, nothing } from './define'
import { OrderBatchRequestSchema, OrderRequestSchema } from './order'

/**
 * Agents are created through a typed route, since each gets a folder of its own. Lists and writes return the values of
 * environment variables masked. A masked value that is sent back keeps the stored one.
 */
export const agentApi = {
  '/agents': {
    GET: {
      query: z.object({
        /** Text to find in the name or the description, in any letter case. */
        search: z.string().optional(),
        sortBy: z.enum(['orderKey', 'name', 'createdAt', 'updatedAt']).optional(),
        sortOrder: z.enum(['asc', 'desc']).optional(),
        /** Absent: all. */
        limit: z.int().positive().optional(),
        offset: z.int().nonnegative().optional(),
      }),
      response: answer<{ items: Agent[]; total: number }>(),
    },
  },
  '/agents/order:batch': { PATCH: { body: OrderBatchRequestSchema, response: nothing } },
  '/agents/:agentId': {
    /** With its environment variables, for the page that edits the agent. */
    GET: { response: answer<Agent>() },
    PATCH: { body: UpdateAgentSchema, response: answer<Agent>() },
    DELETE: {
      /** Deletes the agent's sessions too; otherwise they stay and can be read. */
      query: z.object({ deleteSessions: z.boolean().default(false) }),
      response: answer<{ deleted: boolean; deletedSessionIds: string[] }>(),
    },
  },
  '/agents/:id/order': { PATCH: { body: OrderRequestSchema, response: nothing } },

  /** Folders that the user chose for agents to work in. */
  '/agent-workspaces': {
    GET: { response: answer<AgentWorkspace[]>() },
    /** Returns the workspace of that folder, and creates it when there is none. */
    POST: {
      body: z.strictObject({ path: z.string(), name: z.string().optional() }),
      response: answer<AgentWorkspace>(),
    },
  },
  '/agent-workspaces/order:batch': { PATCH: { body: OrderBatchRequestSchema, response: nothing } },
  '/agent-workspaces/:id': {
    PATCH: { body: z.strictObject({ name: z.string() }), response: answer<AgentWorkspace>() },
    /** Deletes the workspace's sessions too and returns their ids. The folder on the disk stays. */
    DELETE: { response: answer<{ deletedIds: string[] }>() },
  },
  '/agent-workspaces/:id/order': { PATCH: { body: OrderRequestSchema, response: nothing } },
} satisfies ApiTable
