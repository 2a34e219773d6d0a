import { z } from 'zod'

import type { Model } from '../data/model'
import { UniqueModelIdSchema } from '../data/model/uniqueModelId'
import { defineRoute } from './define'

/** Error code for a failed request to a model or its service; `data` is the `SerializedError`. */
export const AI_REQUEST_FAILED = 'AI_REQUEST_FAILED'

export const aiRoutes = {
  'ai.text.generate': defineRoute({
    input: z.object({
      uniqueModelId: UniqueModelIdSchema,
      system: z.string().optional(),
      prompt: z.string().min(1),
      /** For small tasks, which reasoning would only delay. */
      reasoningEffort: z.literal('none').optional(),
    }),
    output: z.object({ text: z.string() }),
  }),
  'ai.embedding.embed_many': defineRoute({
    input: z.object({ uniqueModelId: UniqueModelIdSchema, values: z.array(z.string()) }),
    output: z.object({ embeddings: z.array(z.array(z.number())) }),
  }),
  /** Lists the models that the provider's service offers now. */
  'ai.provider.model.list': defineRoute({
    input: z.object({ providerId: z.string().min(1), throwOnError: z.boolean().optional() }),
    output: z.custom<Model[]>(),
  }),
  /** Checks whether a model answers; with `apiKey`, whether it does so for that key, which is not stored. */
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
