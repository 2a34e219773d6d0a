import { z } from 'zod'

import {
  type AgentSession,
  type AgentSessionMessage,
  AgentSessionMessagesListQuerySchema,
  AgentSessionWorkspaceSourceSchema,
  CreateAgentSessionMessageSchema,
  CreateAgentSessionSchema,
  UpdateAgentSessionMessageSchema,
  UpdateAgentSessionSchema,
} from '../agent'
import { answer, type ApiTable, type CursorPage, nothing } from './define'
import { OrderBatchRequestSchema, OrderRequestSchema } from './order'

const plainErrors = true

export const agentSessionApi = {
  '/agent-sessions': {
    GET: {
      query: z.object({
        limit: z.int().positive().optional(),
        cursor: z.string().optional(),
        agentId: z.string().optional(),
      }),
      response: answer<CursorPage<AgentSession>>(),
      plainErrors,
    },
    POST: { body: CreateAgentSessionSchema, response: answer<AgentSession>(), plainErrors },
    DELETE: {
      query: z.object({ ids: z.array(z.string()) }),
      response: answer<{ deletedIds: string[] }>(),
      plainErrors,
    },
  },
  '/agent-sessions/latest': { GET: { response: answer<{ session: AgentSession | null }>() } },
  '/agent-sessions/order:batch': { PATCH: { body: OrderBatchRequestSchema, response: nothing } },
  '/agent-sessions/:sessionId': {
    GET: { response: answer<AgentSession>() },
    PATCH: { body: UpdateAgentSessionSchema, response: answer<AgentSession>(), plainErrors },
    DELETE: { response: nothing },
  },
  /** Changes the folder of a session, which is possible only before its first message. */
  '/agent-sessions/:sessionId/workspace': {
    PUT: { body: AgentSessionWorkspaceSourceSchema, response: answer<AgentSession>(), plainErrors },
  },
  '/agent-sessions/:id/order': { PATCH: { body: OrderRequestSchema, response: nothing } },
  '/agents/:agentId/sessions': { DELETE: { response: answer<{ deletedIds: string[] }>() } },

  '/agent-sessions/:sessionId/messages': {
    /** Newest first. */
    GET: { query: AgentSessionMessagesListQuerySchema, response: answer<CursorPage<AgentSessionMessage>>() },
    /** A message whose id exists already replaces that one. */
    POST: {
      body: z.strictObject({
        runtimeResumeToken: z.string().optional(),
        messages: z.array(CreateAgentSessionMessageSchema),
      }),
      response: answer<AgentSessionMessage[]>(),
    },
  },
  '/agent-sessions/:sessionId/messages/:messageId': {
    GET: { response: answer<AgentSessionMessage>() },
    PATCH: { body: UpdateAgentSessionMessageSchema, response: answer<AgentSessionMessage>() },
    DELETE: { response: nothing },
  },
} satisfies ApiTable
