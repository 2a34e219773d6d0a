import { paintingApi } from '@shared/data/api/paintings'

import { implementApi } from '../api/implementApi'
import { paintingService } from './PaintingService'

export const paintingHandlers = implementApi(paintingApi, {
  '/paintings': {
    GET: ({ query }) => paintingService.list(query),
    POST: ({ body }) => paintingService.create(body),
  },
  '/paintings/order:batch': { PATCH: ({ body }) => paintingService.reorderBatch(body.moves) },
  '/paintings/:id': {
    GET: ({ params }) => paintingService.getById(params.id),
    PATCH: ({ params, body }) => paintingService.update(params.id, body),
    DELETE: ({ params }) => paintingService.delete(params.id),
  },
  '/paintings/:id/order': { PATCH: ({ params, body }) => paintingService.reorder(params.id, body) },
})
