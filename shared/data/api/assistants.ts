import { z } from 'zod'

import {
  type Assistant,
  CreateAssistantSchema,
  ImportAssistantSchema,
  UpdateAssistantSchema,
} from '../assistant'
import { answer, type ApiTable, nothing } from './define'
import { OrderBatchRequestSchema, OrderRequestSchema } from './order'

export const assistantApi = {
  '/assistants': {
    GET: {
      query: z.object({
        page: z.int().positive().default(1),
        limit: z.int().positive().max(500).default(100),
        id: z.string().optional(),
        /** Text to find in the name or the description, in any letter case. */
        search: z.string().optional(),
        groupId: z.string().optional(),
        updatedAtFrom: z.iso.datetime({ offset: true }).optional(),
        sortBy: z.enum(['orderKey', 'name', 'createdAt', 'updatedAt']).default('orderKey'),
        sortOrder: z.enum(['asc', 'desc']).optional(),
      }),
      response: answer<{ items: Assistant[]; total: number; page: number }>(),
    },
    POST: { body: CreateAssistantSchema, response: answer<Assistant>() },
  },
  '/assistants/import': { POST: { body: ImportAssistantSchema, response: answer<Assistant>() } },
  '/assistants/order:batch': { PATCH: { body: OrderBatchRequestSchema, response: nothing } },
  '/assistants/:id': {
    GET: { response: answer<Assistant>() },
    PATCH: { body: UpdateAssistantSchema, response: answer<Assistant>() },
    DELETE: {
      query: z.object({ deleteTopics: z.boolean().default(false) }),
      response: answer<{ deleted: true; deletedTopicIds?: string[] }>(),
    },
  },
  '/assistants/:id/order': { PATCH: { body: OrderRequestSchema, response: nothing } },
  '/assistants/:id/topics': {
    DELETE: { response: answer<{ deletedIds: string[]; deletedCount: number }>() },
  },
} satisfies ApiTable
