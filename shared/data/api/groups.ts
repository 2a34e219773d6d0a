import { z } from 'zod'

import { EntityTypeSchema } from '../entity'
import { CreateGroupSchema, type Group, UpdateGroupSchema } from '../group'
import { answer, type ApiTable, nothing } from './define'
import { OrderBatchRequestSchema, OrderRequestSchema } from './order'

export const groupApi = {
  '/groups': {
    GET: { query: z.object({ entityType: EntityTypeSchema }), response: answer<Group[]>() },
    POST: { body: CreateGroupSchema, response: answer<Group>() },
  },
  '/groups/order:batch': { PATCH: { body: OrderBatchRequestSchema, response: nothing } },
  '/groups/:id': {
    PATCH: { body: UpdateGroupSchema, response: answer<Group>() },
    DELETE: { response: nothing },
  },
  '/groups/:id/order': { PATCH: { body: OrderRequestSchema, response: nothing } },
} satisfies ApiTable
