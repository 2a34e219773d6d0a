import { z } from 'zod'

import type { KnowledgeBase } from '../data/knowledge'
import { defineRoute, nothing } from './define'

const base = z.custom<KnowledgeBase>()
const baseId = z.string().min(1)
const dimensions = z.int().positive()

/**
 * Bases come and go with files and an index. The table joins `index.ts` together with the service that answers these
 * routes.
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
      name: z.string().min(1),
      embeddingModelId: z.string().nullable(),
      dimensions: dimensions.nullable(),
    }),
    output: z.object({ base, skippedMissingSourceCount: z.int().nonnegative() }),
  }),
  'knowledge.enable_embedding_model': defineRoute({
    input: z.strictObject({ baseId, patch: z.looseObject({ embeddingModelId: z.string(), dimensions }) }),
    output: base,
  }),
  'knowledge.delete_base': defineRoute({ input: z.strictObject({ baseId }), output: nothing }),
}
