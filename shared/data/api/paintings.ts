import { z } from 'zod'

import { CreatePaintingSchema, type Painting, UpdatePaintingSchema } from '../painting'
import { answer, type ApiTable, type CursorPage, nothing } from './define'
import { OrderBatchRequestSchema, OrderRequestSchema } from './order'

export const paintingApi = {
  '/paintings': {
    GET: {
      query: z.object({
        providerId: z.string().optional(),
        modelId: z.string().optional(),
        /** Absent: all at once. */
        limit: z.int().positive().optional(),
        cursor: z.string().optional(),
      }),
      response: answer<CursorPage<Painting> & { total: number }>(),
    },
    POST: { body: CreatePaintingSchema, response: answer<Painting>() },
  },
  '/paintings/order:batch': { PATCH: { body: OrderBatchRequestSchema, response: nothing } },
  '/paintings/:id': {
    GET: { response: answer<Painting>() },
    PATCH: { body: UpdatePaintingSchema, response: answer<Painting>() },
    DELETE: { response: nothing },
  },
  '/paintings/:id/order': { PATCH: { body: OrderRequestSchema, response: nothing } },
} satisfies ApiTable
