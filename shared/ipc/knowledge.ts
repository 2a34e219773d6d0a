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
 * Bases and their items come and go with files and an index; lists and settings of bases are read and changed by the
 * data API. Failures carry one of the `knowledgeErrorCodes`, where pages must tell them apart.
 */
export const knowledgeRoutes = {
  'knowledge.create_base': defineRoute({
    input: z.strictObject({
      base: z.strictObject({
        name: z.string().min(1),
        groupId: z.string().optional(),
        /** Together with its dimensions, or neither. */
        embeddingModelId: z.string().optional(),
        dimensions: dimensions.optional(),
      }),
    }),
    output: base,
  }),
  /** A new base with the settings of the old one and what can still be found of its sources. */
  'knowledge.restore_base': defineRoute({
    input: z.strictObject({
      sourceBaseId: baseId,
      /** Default: that of the old one. */
      name: z.string().min(1).optional(),
      embeddingModelId: z.string().nullable(),
      dimensions: dimensions.nullable(),
    }),
    output: z.object({ base, skippedMissingSourceCount: z.int().nonnegative() }),
  }),
  /** For a base that has no model yet; everything in it is indexed anew. */
  'knowledge.enable_embedding_model': defineRoute({
    input: z.strictObject({ baseId, patch: z.looseObject({ embeddingModelId: z.string(), dimensions }) }),
    output: base,
  }),
  'knowledge.delete_base': defineRoute({ input: z.strictObject({ baseId }), output: nothing }),

  /** Answers once they are in the list; reading them goes on in jobs. */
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

  /** Where the copy of a file, or of a web page as it was read, lies. A passage names its document by concept. */
  'knowledge.get_file_path': defineRoute({
    input: z.union([z.strictObject({ itemId }), z.strictObject({ baseId, conceptId: z.string().min(1) })]),
    output: z.string(),
  }),
  /** In the order of the text. */
  'knowledge.list_item_chunks': defineRoute({
    input: z.strictObject({
      itemId,
      offset: z.int().nonnegative().default(0),
      limit: z.int().positive().max(500).default(100),
    }),
    output: z.object({ items: z.array(z.custom<KnowledgeChunk>()), total: z.int().nonnegative() }),
  }),
  /** Best first; `scoreKind` holds for all of them. */
  'knowledge.search': defineRoute({
    input: z.strictObject({ baseId, query: z.string().trim().min(1) }),
    output: z.object({
      results: z.array(z.custom<KnowledgeSearchResult>()),
      scoreKind: z.custom<KnowledgeScoreKind>(),
      /** Why the embedding model said nothing, so that only words were searched. */
      modelFailure: z.custom<SerializedError>().optional(),
    }),
  }),
}
