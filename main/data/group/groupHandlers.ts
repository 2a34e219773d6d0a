import { groupApi } from '@shared/data/api/groups'

import { implementApi } from '../api/implementApi'
import { groupService } from './GroupService'

export const groupHandlers = implementApi(groupApi, {
  '/groups': {
    GET: ({ query }) => groupService.listByEntityType(query.entityType),
    POST: ({ body }) => groupService.create(body),
  },
  '/groups/order:batch': { PATCH: ({ body }) => groupService.reorderBatch(body.moves) },
  '/groups/:id': {
    PATCH: ({ params, body }) => groupService.update(params.id, body),
    DELETE: ({ params }) => groupService.delete(params.id),
  },
  '/groups/:id/order': { PATCH: ({ params, body }) => groupService.reorder(params.id, body) },
})
