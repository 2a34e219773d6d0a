import { z } from 'zod'

import { defineRoute } from './define'

/** Begins the ids of all translation streams; no topic's id does. */
export const TRANSLATE_STREAM_PREFIX = 'translate:'

const translateRequestSchema = z.object({
  streamId: z.string(),
  text: z.string(),
  targetLangCode: z.string(),
  /** The message that keeps the translation. */
  messageId: z.string().optional(),
  sourceLangCode: z.string().optional(),
})
export type TranslateRequest = z.infer<typeof translateRequestSchema>

export const translateRoutes = {
  /** The translation comes as the stream of this id; see aiStream.ts. */
  'translate.open': defineRoute({
    input: translateRequestSchema,
    output: z.object({ streamId: z.string() }),
  }),
}
