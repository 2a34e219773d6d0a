import { messageApi } from '@shared/data/api/messages'

import { implementApi } from '../api/implementApi'
import { messageService } from './MessageService'

export const messageHandlers = implementApi(messageApi, {
  '/topics/:topicId/tree': {
    GET: ({ params, query }) => messageService.getTree(params.topicId, query),
  },
  '/topics/:topicId/messages': {
    GET: ({ params, query }) => messageService.getBranchMessages(params.topicId, query),
    POST: ({ params, body }) => messageService.create(params.topicId, body),
    DELETE: ({ params }) => messageService.clearTopicMessages(params.topicId),
  },
  '/topics/:topicId/path': {
    GET: ({ params, query }) => messageService.getPathThrough(params.topicId, query.nodeId),
  },
  '/messages/:id': {
    GET: ({ params }) => messageService.getById(params.id),
    PATCH: ({ params, body }) => messageService.update(params.id, body),
    DELETE: ({ params, query: { cascade, activeNodeStrategy, awaitingInputOnly } }) =>
      messageService.delete(params.id, cascade, activeNodeStrategy, awaitingInputOnly),
  },
  '/messages/:id/descendants': { GET: ({ params }) => messageService.getDescendantIds(params.id) },
  '/messages/:id/siblings': {
    POST: ({ params, body }) => messageService.createSibling(params.id, body),
  },
  '/messages/:id/branches': {
    POST: ({ params, body }) => messageService.reserveBranch(params.id, body.activate),
  },
  '/messages/:id/reply-group': { DELETE: ({ params }) => messageService.deleteReplyGroup(params.id) },
})
