import { z } from 'zod'

import { isMessagePart, type MessagePart } from './parts'

export const ContentMessageRoleSchema = z.enum(['user', 'assistant', 'system'])
export type ContentMessageRole = z.infer<typeof ContentMessageRoleSchema>
/** Each topic has one root, the top of its message tree, which is never shown. */
export type MessageRole = ContentMessageRole | 'root'

export const MessageStatusSchema = z.enum(['pending', 'success', 'error', 'paused'])
export type MessageStatus = z.infer<typeof MessageStatusSchema>

/** Checks only that it is a part: stored ones come from all versions, and views deal with their content. */
export const MessagePartSchema = z.custom<MessagePart>(isMessagePart, 'must be a message part')

const TurnOptionsSchema = z.object({
  reasoningEffort: z.string().optional(),
  fastMode: z.boolean().optional(),
})
export type TurnOptions = z.infer<typeof TurnOptionsSchema>

export const MessageDataSchema = z.looseObject({
  parts: z.array(MessagePartSchema),
  /** Options of the turn that produced this message. */
  turnOptions: TurnOptionsSchema.optional(),
})
export type MessageData = z.infer<typeof MessageDataSchema>

/** The assistant and model that wrote a message, as they were at that time. */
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

/** Strict, because unknown keys might widen or narrow the search unnoticed. */
export const KnowledgeScopePartDataSchema = z.strictObject({ baseIds: z.array(z.string().min(1)) })
