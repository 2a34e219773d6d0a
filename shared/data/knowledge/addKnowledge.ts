import { z } from 'zod'

import { AbsoluteFilePathSchema } from '../file/fileSchemas'
import type { KnowledgeItemType } from './knowledgeItem'

/** Most items in one request; longer lists are sent in several. */
export const KNOWLEDGE_RUNTIME_ITEMS_MAX = 100

const source = z.string().trim().min(1)
/** Id of the directory item, in the same base, that holds the new one. */
const groupId = z.string().min(1).nullish()

/** A source to add to a knowledge base. */
export const KnowledgeAddItemInputSchema = z.discriminatedUnion('type', [
  z.strictObject({
    type: z.literal('file'),
    data: z.strictObject({
      /** Origin of the file, as the item shows it. */
      source,
      /** File that is copied into the base. */
      path: AbsoluteFilePathSchema,
      /** The file's text as Markdown, if it was converted already; it is indexed in place of the file. */
      indexedPath: AbsoluteFilePathSchema.optional(),
    }),
    groupId,
  }),
  z.strictObject({
    type: z.literal('url'),
    data: z.strictObject({
      source,
      url: z.string().trim().min(1),
      /** The page as Markdown, if it was fetched already. */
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
 * What happens with a source whose name the base already contains: "detect" adds nothing and returns the conflicts,
 * "rename" keeps both, "replace" removes the old one.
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
