import { miniAppApi } from '@shared/data/api/miniApps'

import { implementApi } from '../api/implementApi'
import { miniAppService } from './MiniAppService'

export const miniAppHandlers = implementApi(miniAppApi, {
  '/mini-apps': {
    GET: ({ query }) => miniAppService.list(query),
    POST: ({ body }) => miniAppService.create(body),
  },
  '/mini-apps/order:batch': { PATCH: ({ body }) => miniAppService.reorder(body.moves) },
  '/mini-apps/:appId': {
    GET: ({ params }) => miniAppService.getByAppId(params.appId),
    PATCH: ({ params, body }) => miniAppService.update(params.appId, body),
    DELETE: ({ params }) => miniAppService.delete(params.appId),
  },
  '/mini-apps/:id/order': {
    PATCH: ({ params, body }) => miniAppService.reorder([{ id: params.id, anchor: body }]),
  },
})
