import { z } from 'zod'

import { CreateMiniAppSchema, type MiniApp, MiniAppStatusSchema, UpdateMiniAppSchema } from '../miniApp'
import { answer, type ApiTable, nothing } from './define'
import { OrderBatchRequestSchema, OrderRequestSchema } from './order'

export const miniAppApi = {
  '/mini-apps': {
    GET: { query: z.object({ status: MiniAppStatusSchema.optional() }), response: answer<MiniApp[]>() },
    POST: { body: CreateMiniAppSchema, response: answer<MiniApp>() },
  },
  /** Shown and hidden apps are two lists: a batch moves within one of them. */
  '/mini-apps/order:batch': { PATCH: { body: OrderBatchRequestSchema, response: nothing } },
  '/mini-apps/:appId': {
    GET: { response: answer<MiniApp>() },
    PATCH: { body: UpdateMiniAppSchema, response: answer<MiniApp>() },
    DELETE: { response: nothing },
  },
  '/mini-apps/:id/order': { PATCH: { body: OrderRequestSchema, response: nothing } },
} satisfies ApiTable
