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
  /** All that carries the tag. */
  '/tags/:id/entities': {
    PUT: { body: z.strictObject({ entities: z.array(EntityRefSchema) }), response: nothing },
  },
  /** All tags of one entity. The id of a model may hold "/". */
  '/entity-tags/:entityType/:entityId*': {
    GET: { response: answer<Tag[]>() },
    PUT: { body: z.strictObject({ tagIds: z.array(z.string()) }), response: nothing },
  },
} satisfies ApiTable
