import { tagApi } from '@shared/data/api/tags'
import { EntityTypeSchema } from '@shared/data/entity'

import { implementApi } from '../api/implementApi'
import { tagService } from './TagService'

export const tagHandlers = implementApi(tagApi, {
  '/tags': {
    GET: () => tagService.list(),
    POST: ({ body }) => tagService.create(body),
  },
  '/tags/:id': {
    GET: ({ params }) => tagService.getById(params.id),
    PATCH: ({ params, body }) => tagService.update(params.id, body),
    DELETE: ({ params }) => tagService.delete(params.id),
  },
  '/tags/:id/entities': { PUT: ({ params, body }) => tagService.setEntities(params.id, body) },
  '/entity-tags/:entityType/:entityId*': {
    GET: ({ params }) =>
      tagService.getTagsByEntity(EntityTypeSchema.parse(params.entityType), params.entityId),
    PUT: ({ params, body }) =>
      tagService.syncEntityTags(EntityTypeSchema.parse(params.entityType), params.entityId, body),
  },
})
