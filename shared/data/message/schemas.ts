import { z } from 'zod'

import { isMessagePart, type MessagePart } from './parts'

export const ContentMessageRoleSchema = z.enum(['user', 'assistant', 'system'])
export type ContentMessageRole = z.infer<typeof ContentMessageRoleSchema>
/** Each topic has one root, which holds its tree together and is never shown. */
export type MessageRole = ContentMessageRole | 'root'

export const MessageStatusSchema = z.enum(['pending', 'success', 'error', 'paused'])
export type MessageStatus = z.infer<typeof MessageStatusSchema>

/** A part passes as it is: there are stored ones of every age, and their content is their view's matter. */
export const MessagePartSchema = z.custom<MessagePart>(isMessagePart, 'must be a message part')

const TurnOptionsSchema = z.object({
  reasoningEffort: z.string().optional(),
  fastMode: z.boolean().optional(),
})
export type TurnOptions = z.infer<typeof TurnOptionsSchema>

export const MessageDataSchema = z.looseObject({
  parts: z.array(MessagePartSchema),
  /** How the turn was asked for that made this message. */
  turnOptions: TurnOptionsSchema.optional(),
})
export type MessageData = z.infer<typeof MessageDataSchema>

/** Who wrote a message, as it was then. */
export const MessageSnapshotSchema = z.looseObject({
  id: z.string().optional(),
  name: z.string().optional(),
  emoji: z.string().optional(),
  model: z
    .looseObject({
      id: z.string(),
      name: z.string(),
      provider: z.string(),
      group: z.string().optional(),
    })
    .optional(),
})
export type MessageSnapshot = z.infer<typeof MessageSnapshotSchema>

/** No other keys: a scope that says more than we understand must not widen or narrow the search unseen. */
export const KnowledgeScopePartDataSchema = z.strictObject({ baseIds: z.array(z.string().min(1)) })
