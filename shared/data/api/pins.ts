import { z } from 'zod'

import { EntityRefSchema, EntityTypeSchema } from '../entity'
import type { Pin } from '../pin'
import { answer, type ApiTable, nothing } from './define'
import { OrderBatchRequestSchema, OrderRequestSchema } from './order'

export const pinApi = {
  '/pins': {
    GET: { query: z.object({ entityType: EntityTypeSchema }), response: answer<Pin[]>() },
    POST: { body: EntityRefSchema, response: answer<Pin>() },
  },
  '/pins/order:batch': { PATCH: { body: OrderBatchRequestSchema, response: nothing } },
  '/pins/:id': { DELETE: { response: nothing } },
  '/pins/:id/order': { PATCH: { body: OrderRequestSchema, response: nothing } },
} satisfies ApiTable
