import { z } from 'zod'

import type { Model } from '../data/model'
import { UniqueModelIdSchema } from '../data/model/uniqueModelId'
import { defineRoute } from './define'

/** A model or its service failed; `data` is the `SerializedError` of it. */
export const AI_REQUEST_FAILED = 'AI_REQUEST_FAILED'

export const aiRoutes = {
  'ai.text.generate': defineRoute({
    input: z.object({
      uniqueModelId: UniqueModelIdSchema,
      system: z.string().optional(),
      prompt: z.string().min(1),
      /** For small tasks, which would wait for thoughts that they don't need. */
      reasoningEffort: z.literal('none').optional(),
    }),
    output: z.object({ text: z.string() }),
  }),
  'ai.embedding.embed_many': defineRoute({
    input: z.object({ uniqueModelId: UniqueModelIdSchema, values: z.array(z.string()) }),
    output: z.object({ embeddings: z.array(z.array(z.number())) }),
  }),
  /** What the provider's service offers now. */
  'ai.provider.model.list': defineRoute({
    input: z.object({ providerId: z.string().min(1), throwOnError: z.boolean().optional() }),
    output: z.custom<Model[]>(),
  }),
  /** Whether a model answers; with `apiKey`, whether it does so for that key, which is stored nowhere. */
  'ai.provider.model.check': defineRoute({
    input: z.object({
      uniqueModelId: UniqueModelIdSchema,
      apiKey: z.string().min(1).optional(),
      timeout: z.int().positive().optional(),
    }),
    /** In milliseconds. */
    output: z.object({ latency: z.number() }),
  }),
}
