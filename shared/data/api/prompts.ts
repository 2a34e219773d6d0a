import { z } from 'zod'

import { CreatePromptSchema, type Prompt, UpdatePromptSchema } from '../prompt'
import { answer, type ApiTable, nothing } from './define'
import { OrderBatchRequestSchema, OrderRequestSchema } from './order'

export const promptApi = {
  '/prompts': {
    GET: { query: z.object({ search: z.string().optional() }), response: answer<Prompt[]>() },
    POST: { body: CreatePromptSchema, response: answer<Prompt>() },
  },
  '/prompts/order:batch': { PATCH: { body: OrderBatchRequestSchema, response: nothing } },
  '/prompts/:id': {
    GET: { response: answer<Prompt>() },
    PATCH: { body: UpdatePromptSchema, response: answer<Prompt>() },
    DELETE: { response: nothing },
  },
  '/prompts/:id/order': { PATCH: { body: OrderRequestSchema, response: nothing } },
} satisfies ApiTable
