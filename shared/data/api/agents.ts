import { z } from 'zod'

import { type Agent, type AgentWorkspace, UpdateAgentSchema } from '../agent'
import { answer, type ApiTable, nothing } from './define'
import { OrderBatchRequestSchema, OrderRequestSchema } from './order'

/**
 * Agents are created through a typed route, since each gets a folder of its own. Lists and writes answer with
 * the environment variables masked; what comes back masked stays stored.
 */
export const agentApi = {
  '/agents': {
    GET: {
      query: z.object({
        /** Found in the name or the description, in any letter case. */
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
    /** Whole, for the page that edits the agent. */
    GET: { response: answer<Agent>() },
    PATCH: { body: UpdateAgentSchema, response: answer<Agent>() },
    DELETE: {
      /** Without its sessions these stay and can be read. */
      query: z.object({ deleteSessions: z.boolean().default(false) }),
      response: answer<{ deleted: boolean; deletedSessionIds: string[] }>(),
    },
  },
  '/agents/:id/order': { PATCH: { body: OrderRequestSchema, response: nothing } },

  /** The folders that the user chose. */
  '/agent-workspaces': {
    GET: { response: answer<AgentWorkspace[]>() },
    /** Answers the workspace of that folder, which is made when there is none. */
    POST: {
      body: z.strictObject({ path: z.string(), name: z.string().optional() }),
      response: answer<AgentWorkspace>(),
    },
  },
  '/agent-workspaces/order:batch': { PATCH: { body: OrderBatchRequestSchema, response: nothing } },
  '/agent-workspaces/:id': {
    PATCH: { body: z.strictObject({ name: z.string() }), response: answer<AgentWorkspace>() },
    /** With its sessions, whose ids it answers. The folder itself stays. */
    DELETE: { response: answer<{ deletedIds: string[] }>() },
  },
  '/agent-workspaces/:id/order': { PATCH: { body: OrderRequestSchema, response: nothing } },
} satisfies ApiTable
