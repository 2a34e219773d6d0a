import { topicApi } from '@shared/data/api/topics'

import { implementApi } from '../api/implementApi'
import { temporaryTopicService } from './TemporaryTopicService'
import { topicService } from './TopicService'

export const topicHandlers = implementApi(topicApi, {
  '/topics': {
    GET: ({ query }) => topicService.listByCursor(query),
    POST: ({ body }) => topicService.create(body),
    DELETE: ({ query }) => topicService.deleteByIds(query.ids),
  },
  '/topics/latest': { GET: () => ({ topic: topicService.getLatest() }) },
  '/topics/order:batch': { PATCH: ({ body }) => topicService.reorderBatch(body.moves) },
  '/topics/:topicId': {
    GET: ({ params }) => topicService.getById(params.topicId),
    PATCH: ({ params, body }) => topicService.update(params.topicId, body),
    DELETE: ({ params }) => topicService.delete(params.topicId),
  },
  '/topics/:topicId/active-node': {
    PUT: ({ params, body }) => topicService.setActiveNode(params.topicId, body.nodeId),
  },
  '/topics/:topicId/duplicate': {
    POST: ({ params, body }) => topicService.duplicate(params.topicId, body),
  },
  '/topics/:id/order': {
    PATCH: ({ params, body: { assistantId, ...anchor } }) =>
      topicService.reorder(params.id, anchor, assistantId),
  },
  '/temporary/topics': { POST: ({ body }) => temporaryTopicService.create(body.assistantId) },
  '/temporary/topics/:id': { DELETE: ({ params }) => temporaryTopicService.discard(params.id) },
  '/temporary/topics/:id/persist': { POST: ({ params }) => temporaryTopicService.persist(params.id) },
})
