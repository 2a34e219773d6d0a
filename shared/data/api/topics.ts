import { z } from 'zod'

import { CreateTopicSchema, DuplicateTopicSchema, type Topic, UpdateTopicSchema } from '../topic'
import { answer, type ApiTable, type CursorPage, nothing } from './define'
import { AfterAnchorSchema, BeforeAnchorSchema, EndAnchorSchema, OrderBatchRequestSchema } from './order'

/** Moving a topic can also assign it to another assistant in the same step. */
const newOwner = { assistantId: z.string().nullish() }

export const topicApi = {
  '/topics': {
    GET: {
      query: z.object({
        q: z.string().optional(),
        limit: z.int().positive().optional(),
        cursor: z.string().optional(),
      }),
      response: answer<CursorPage<Topic>>(),
    },
    POST: { body: CreateTopicSchema, response: answer<Topic>() },
    DELETE: {
      query: z.object({ ids: z.array(z.string()) }),
      response: answer<{ deletedIds: string[] }>(),
    },
  },
  '/topics/latest': { GET: { response: answer<{ topic: Topic | null }>() } },
  '/topics/order:batch': { PATCH: { body: OrderBatchRequestSchema, response: nothing } },
  '/topics/:topicId': {
    GET: { response: answer<Topic>() },
    PATCH: { body: UpdateTopicSchema, response: answer<Topic>() },
    DELETE: { response: nothing },
  },
  '/topics/:topicId/active-node': {
    PUT: { body: z.strictObject({ nodeId: z.string() }), response: nothing },
  },
  '/topics/:topicId/duplicate': { POST: { body: DuplicateTopicSchema, response: answer<Topic>() } },
  '/topics/:id/order': {
    PATCH: {
      body: z.union([
        EndAnchorSchema.extend(newOwner),
        BeforeAnchorSchema.extend(newOwner),
        AfterAnchorSchema.extend(newOwner),
      ]),
      response: nothing,
    },
  },
  /** Topics that exist only while a view holds them; persisting one makes it an ordinary topic. */
  '/temporary/topics': {
    POST: { body: z.strictObject({ assistantId: z.string().nullish() }), response: answer<Topic>() },
  },
  '/temporary/topics/:id': { DELETE: { response: nothing } },
  '/temporary/topics/:id/persist': { POST: { response: nothing } },
} satisfies ApiTable
