import { z } from 'zod'

import { AbsoluteFilePathSchema } from '../file/fileSchemas'
import type { KnowledgeItemType } from './knowledgeItem'

/** The most items that one request names; longer lists go in several. */
export const KNOWLEDGE_RUNTIME_ITEMS_MAX = 100

const source = z.string().trim().min(1)
/** A directory item of the same base. */
const groupId = z.string().min(1).nullish()

/** One source for a base. */
export const KnowledgeAddItemInputSchema = z.discriminatedUnion('type', [
  z.strictObject({
    type: z.literal('file'),
    data: z.strictObject({
      /** Shown as where it comes from. */
      source,
      /** What is copied into the base. */
      path: AbsoluteFilePathSchema,
      /** Its text as Markdown, when that is there already; it is searched in place of the file. */
      indexedPath: AbsoluteFilePathSchema.optional(),
    }),
    groupId,
  }),
  z.strictObject({
    type: z.literal('url'),
    data: z.strictObject({
      source,
      url: z.string().trim().min(1),
      /** The page as Markdown, when it was read already. */
      snapshotPath: AbsoluteFilePathSchema.optional(),
    }),
    groupId,
  }),
  z.strictObject({
    type: z.literal('note'),
    data: z.strictObject({ source, content: z.string() }),
    groupId,
  }),
  z.strictObject({
    type: z.literal('directory'),
    data: z.strictObject({ source: AbsoluteFilePathSchema }),
    groupId,
  }),
])
export type KnowledgeAddItemInput = z.output<typeof KnowledgeAddItemInputSchema>

/**
 * What becomes of a source whose name the base holds already: "detect" adds nothing and says which, "rename" keeps
 * both, "replace" takes the old one out.
 */
export const KnowledgeAddConflictStrategySchema = z.enum(['detect', 'rename', 'replace'])
export type KnowledgeAddConflictStrategy = z.infer<typeof KnowledgeAddConflictStrategySchema>
export const DEFAULT_KNOWLEDGE_ADD_CONFLICT_STRATEGY: KnowledgeAddConflictStrategy = 'detect'

export interface KnowledgeAddConflict {
  type: KnowledgeItemType
  title: string
}
export type KnowledgeAddResult =
  | { status: 'added' }
  | { status: 'conflicts'; conflicts: KnowledgeAddConflict[] }
