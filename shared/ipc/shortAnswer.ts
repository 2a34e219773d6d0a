import { z } from 'zod'

import { MessagePartSchema } from '../data/message/schemas'
import { UniqueModelIdSchema } from '../data/model/uniqueModelId'
import { defineRoute, nothing } from './define'

/** Prefix of the stream ids of short answers; no topic id begins with it. */
export const SHORT_ANSWER_PREFIX = 'short-answer:'

export const shortAnswerRoutes = {
  /**
   * Requests an answer that is not stored in a topic. It is streamed under this id (see aiStream.ts), and cancelled
   * when the window that requested it closes.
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
      /** One of the two is required; `uniqueModelId` overrides the assistant's model. */
      assistantId: z.string().min(1).optional(),
      uniqueModelId: UniqueModelIdSchema.optional(),
    }),
    output: nothing,
  }),
}
