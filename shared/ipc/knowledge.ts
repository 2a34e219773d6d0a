import { z } from 'zod'

import type { SerializedError } from '../ai/serializedError'
import {
  type KnowledgeAddResult,
  type KnowledgeBase,
  type KnowledgeChunk,
  type KnowledgeScoreKind,
  type KnowledgeSearchResult,
  KNOWLEDGE_RUNTIME_ITEMS_MAX,
  KnowledgeAddConflictStrategySchema,
  KnowledgeAddItemInputSchema,
} from '../data/knowledge'
import { defineRoute, nothing } from './define'

const base = z.custom<KnowledgeBase>()
const baseId = z.string().min(1)
const itemId = z.string().min(1)
const dimensions = z.int().positive()
const items = z.strictObject({ baseId, itemIds: z.array(itemId).max(KNOWLEDGE_RUNTIME_ITEMS_MAX) })

/**
 * Changes to knowledge bases that affect files or the index; the data API reads bases and changes their settings.
 * Errors have one of the `knowledgeErrorCodes`, where pages must tell them apart.
 */
export const knowledgeRoutes = {
  'knowledge.create_base': defineRoute({
    input: z.strictObject({
      base: z.strictObject({
        name: z.string().min(1),
        groupId: z.string().optional(),
        /** Given together with its dimensions, or neither. */
        embeddingModelId: z.string().optional(),
        dimensions: dimensions.optional(),
      }),
    }),
    output: base,
  }),
  /** Creates a base with the settings of an old one, and with those of its sources that still exist. */
  'knowledge.restore_base': defineRoute({
    input: z.strictObject({
      sourceBaseId: baseId,
      /** Default: the name of the old base. */
      name: z.string().min(1).optional(),
      embeddingModelId: z.string().nullable(),
      dimensions: dimensions.nullable(),
    }),
    output: z.object({ base, skippedMissingSourceCount: z.int().nonnegative() }),
  }),
  /** Adds an embedding model to a base without one; everything in it is indexed again. */
  'knowledge.enable_embedding_model': defineRoute({
    input: z.strictObject({ baseId, patch: z.looseObject({ embeddingModelId: z.string(), dimensions }) }),
    output: base,
  }),
  'knowledge.delete_base': defineRoute({ input: z.strictObject({ baseId }), output: nothing }),

  /** Returns once the items are in the list; jobs then read and index them. */
  'knowledge.add_items': defineRoute({
    input: z.strictObject({
      baseId,
      items: z.array(KnowledgeAddItemInputSchema),
      conflictStrategy: KnowledgeAddConflictStrategySchema.optional(),
    }),
    output: z.custom<KnowledgeAddResult>(),
  }),
  'knowledge.delete_items': defineRoute({ input: items, output: nothing }),
  'knowledge.reindex_items': defineRoute({ input: items, output: nothing }),

  /** Path of the stored copy of a file or web page. Search results identify their document by `conceptId`. */
  'knowledge.get_file_path': defineRoute({
    input: z.union([z.strictObject({ itemId }), z.strictObject({ baseId, conceptId: z.string().min(1) })]),
    output: z.string(),
  }),
  /** Chunks of an item, in the order of its text. */
  'knowledge.list_item_chunks': defineRoute({
    input: z.strictObject({
      itemId,
      offset: z.int().nonnegative().default(0),
      limit: z.int().positive().max(500).default(100),
    }),
    output: z.object({ items: z.array(z.custom<KnowledgeChunk>()), total: z.int().nonnegative() }),
  }),
  /** Searches a base, best results first; `scoreKind` applies to all of them. */
  'knowledge.search': defineRoute({
    input: z.strictObject({ baseId, query: z.string().trim().min(1) }),
    output: z.object({
      results: z.array(z.custom<KnowledgeSearchResult>()),
      scoreKind: z.custom<KnowledgeScoreKind>(),
      /** Why the embedding model failed, so that only keywords were searched. */
      modelFailure: z.custom<SerializedError>().optional(),
    }),
  }),
}
