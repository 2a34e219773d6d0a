import { agentSessionApi } from '@shared/data/api/agentSessions'

import { implementApi } from '../api/implementApi'
import { agentSessionMessageService } from './AgentSessionMessageService'
import { agentSessionService } from './AgentSessionService'

export const agentSessionHandlers = implementApi(agentSessionApi, {
  '/agent-sessions': {
    GET: ({ query }) => agentSessionService.listByCursor(query),
    POST: ({ body }) => agentSessionService.create(body),
    DELETE: ({ query }) => agentSessionService.deleteByIds(query.ids),
  },
  '/agent-sessions/latest': { GET: () => ({ session: agentSessionService.getLatestUpdated() }) },
  '/agent-sessions/order:batch': { PATCH: ({ body }) => agentSessionService.reorderBatch(body.moves) },
  '/agent-sessions/:sessionId': {
    GET: ({ params }) => agentSessionService.getById(params.sessionId),
    PATCH: ({ params, body }) => agentSessionService.update(params.sessionId, body),
    DELETE: ({ params }) => agentSessionService.delete(params.sessionId),
  },
  '/agent-sessions/:sessionId/workspace': {
    PUT: ({ params, body }) => agentSessionService.setWorkspace(params.sessionId, body),
  },
  '/agent-sessions/:id/order': {
    PATCH: ({ params, body }) => agentSessionService.reorder(params.id, body),
  },
  '/agents/:agentId/sessions': {
    DELETE: ({ params }) => agentSessionService.deleteByAgentId(params.agentId),
  },
  '/agent-sessions/:sessionId/messages': {
    GET: ({ params, query }) => agentSessionMessageService.listSessionMessages(params.sessionId, query),
    POST: ({ params: { sessionId }, body }) =>
      agentSessionMessageService.saveMessages({ sessionId, ...body }, { publishDataChange: true }),
  },
  '/agent-sessions/:sessionId/messages/:messageId': {
    GET: ({ params }) => agentSessionMessageService.getSessionMessage(params.sessionId, params.messageId),
    PATCH: ({ params, body }) =>
      agentSessionMessageService.updateSessionMessage(params.sessionId, params.messageId, body),
    DELETE: ({ params }) =>
      agentSessionMessageService.deleteSessionMessage(params.sessionId, params.messageId),
  },
})
