import { pinApi } from '@shared/data/api/pins'

import { implementApi } from '../api/implementApi'
import { pinService } from './PinService'

export const pinHandlers = implementApi(pinApi, {
  '/pins': {
    GET: ({ query }) => pinService.listByEntityType(query.entityType),
    POST: ({ body }) => pinService.pin(body),
  },
  '/pins/order:batch': { PATCH: ({ body }) => pinService.reorderBatch(body.moves) },
  '/pins/:id': { DELETE: ({ params }) => pinService.unpin(params.id) },
  '/pins/:id/order': { PATCH: ({ params, body }) => pinService.reorder(params.id, body) },
})
