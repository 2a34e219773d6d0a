import { assistantApi } from '@shared/data/api/assistants'

import { assistantDataService } from '../../services/AssistantDataService'
import { topicService } from '../../services/TopicService'
import { implementApi } from '../implementApi'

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
