import { z } from 'zod'

import { EntityRefSchema } from '../entity'
import { CreateTagSchema, type Tag, UpdateTagSchema } from '../tag'
import { answer, type ApiTable, nothing } from './define'

export const tagApi = {
  '/tags': {
    GET: { response: answer<Tag[]>() },
    POST: { body: CreateTagSchema, response: answer<Tag>() },
  },
  '/tags/:id': {
    GET: { response: answer<Tag>() },
    PATCH: { body: UpdateTagSchema, response: answer<Tag>() },
    DELETE: { response: nothing },
  },
  /** Replaces the list of entities that have the tag. */
  '/tags/:id/entities': {
    PUT: { body: z.strictObject({ entities: z.array(EntityRefSchema) }), response: nothing },
  },
  /** Tags of one entity. The id of a model may contain "/". */
  '/entity-tags/:entityType/:entityId*': {
    GET: { response: answer<Tag[]>() },
    PUT: { body: z.strictObject({ tagIds: z.array(z.string()) }), response: nothing },
  },
} satisfies ApiTable
