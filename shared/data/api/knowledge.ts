import { z } from 'zod'

import {
  type KnowledgeBase,
  type KnowledgeItem,
  KnowledgeItemTypeSchema,
  type ListedKnowledgeBase,
  UpdateKnowledgeBaseSchema,
} from '../knowledge'
import { answer, type ApiTable, type CursorPage } from './define'

/**
 * Knowledge bases and their items are created and deleted through typed routes, since files and an index change with
 * them.
 */
export const knowledgeApi = {
  '/knowledge-bases': {
    GET: {
      query: z.object({
        search: z.string().optional(),
        updatedAtFrom: z.iso.datetime({ offset: true }).optional(),
        sortBy: z.enum(['createdAt', 'updatedAt', 'name']).optional(),
        sortOrder: z.enum(['asc', 'desc']).optional(),
        page: z.int().positive().default(1),
        limit: z.int().positive().default(100),
      }),
      response: answer<{ items: ListedKnowledgeBase[]; total: number; page: number }>(),
    },
  },
  '/knowledge-bases/:id': {
    PATCH: { body: UpdateKnowledgeBaseSchema, response: answer<KnowledgeBase>() },
  },
  '/knowledge-bases/:id/items': {
    GET: {
      query: z.object({
        /** Directory whose items are listed; null: the top level; absent: all levels. */
        groupId: z.string().nullish(),
        type: KnowledgeItemTypeSchema.optional(),
        limit: z.int().positive().default(50),
        cursor: z.string().optional(),
      }),
      response: answer<CursorPage<KnowledgeItem> & { total: number }>(),
    },
  },
  '/knowledge-items/:id': { GET: { response: answer<KnowledgeItem>() } },
} satisfies ApiTable
