import { z } from 'zod'

import { defineRoute } from './define'

/** Prefix of the stream ids of translations; no topic id begins with it. */
export const TRANSLATE_STREAM_PREFIX = 'translate:'

const translateRequestSchema = z.object({
  streamId: z.string(),
  text: z.string(),
  targetLangCode: z.string(),
  /** Message in which the translation is stored. */
  messageId: z.string().optional(),
  sourceLangCode: z.string().optional(),
})
export type TranslateRequest = z.infer<typeof translateRequestSchema>

export const translateRoutes = {
  /** Starts a translation, which is streamed under this id; see aiStream.ts. */
  'translate.open': defineRoute({
    input: translateRequestSchema,
    output: z.object({ streamId: z.string() }),
  }),
}
