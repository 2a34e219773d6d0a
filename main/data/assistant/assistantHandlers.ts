import { assistantApi } from '@shared/data/api/assistants'

import { implementApi } from '../api/implementApi'
import { topicService } from '../topic/TopicService'
import { assistantDataService } from './AssistantDataService'

export const assistantHandlers = implementApi(assistantApi, {
  '/assistants': {
    GET: ({ query }) => assistantDataService.list(query),
    POST: ({ body }) => assistantDataService.create(body),
  },
  '/assistants/import': { POST: ({ body }) => assistantDataService.createFromImport(body) },
  '/assistants/order:batch': { PATCH: ({ body }) => assistantDataService.reorderBatch(body.moves) },
  '/assistants/:id': {
    GET: ({ params }) => assistantDataService.getById(params.id),
    PATCH: ({ params, body }) => assistantDataService.update(params.id, body),
    DELETE: ({ params, query }) => assistantDataService.delete(params.id, query),
  },
  '/assistants/:id/order': { PATCH: ({ params, body }) => assistantDataService.reorder(params.id, body) },
  '/assistants/:id/topics': { DELETE: ({ params }) => topicService.deleteByAssistantId(params.id) },
})
