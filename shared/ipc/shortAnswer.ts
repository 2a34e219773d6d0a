import { z } from 'zod'

import { MessagePartSchema } from '../data/message/schemas'
import { UniqueModelIdSchema } from '../data/model/uniqueModelId'
import { defineRoute, nothing } from './define'

/** Begins the ids of all streams of short answers; no topic's id does. */
export const SHORT_ANSWER_PREFIX = 'short-answer:'

export const shortAnswerRoutes = {
  /**
   * An answer that no topic keeps. It comes as the stream of this id, see aiStream.ts, and ends with the window that
   * asked for it.
   */
  'ai.short_answer.open': defineRoute({
    input: z.object({
      streamId: z.string().startsWith(SHORT_ANSWER_PREFIX),
      /** The whole conversation; its last message is the question. */
      messages: z
        .array(
          z.object({
            id: z.string().min(1),
            role: z.enum(['user', 'assistant']),
            parts: z.array(MessagePartSchema),
          }),
        )
        .min(1),
      /** Of the two one is enough; the model goes before that of the assistant. */
      assistantId: z.string().min(1).optional(),
      uniqueModelId: UniqueModelIdSchema.optional(),
    }),
    output: nothing,
  }),
}
