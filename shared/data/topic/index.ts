import { z } from 'zod'

/** One conversation. */
export interface Topic {
  id: string
  /** May be empty. */
  name: string
  /** True once a person chose the name; such a topic is not named automatically any more. */
  isNameManuallyEdited: boolean
  assistantId: string | null
  /** The message from which the conversation goes on. */
  activeNodeId: string | null
  traceId: string | null
  orderKey: string
  createdAt: string
  updatedAt: string
}

export const CreateTopicSchema = z.strictObject({
  name: z.string().default(''),
  assistantId: z.string().nullish(),
})
export type CreateTopic = z.input<typeof CreateTopicSchema>

export const UpdateTopicSchema = z.strictObject({
  name: z.string().optional(),
  isNameManuallyEdited: z.boolean().optional(),
  /** Null: without an assistant. */
  assistantId: z.string().nullish(),
})
export type UpdateTopic = z.infer<typeof UpdateTopicSchema>

export const DuplicateTopicSchema = z.strictObject({
  /** The last message of the copy. */
  nodeId: z.string(),
  name: z.string().optional(),
})
export type DuplicateTopic = z.infer<typeof DuplicateTopicSchema>
