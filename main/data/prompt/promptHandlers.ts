import { promptApi } from '@shared/data/api/prompts'

import { implementApi } from '../api/implementApi'
import { promptService } from './PromptService'

export const promptHandlers = implementApi(promptApi, {
  '/prompts': {
    GET: ({ query }) => promptService.list(query),
    POST: ({ body }) => promptService.create(body),
  },
  '/prompts/order:batch': { PATCH: ({ body }) => promptService.reorderBatch(body.moves) },
  '/prompts/:id': {
    GET: ({ params }) => promptService.getById(params.id),
    PATCH: ({ params, body }) => promptService.update(params.id, body),
    DELETE: ({ params }) => promptService.delete(params.id),
  },
  '/prompts/:id/order': { PATCH: ({ params, body }) => promptService.reorder(params.id, body) },
})
