import { z } from 'zod'

/** A conversation with a model. */
export interface Topic {
  id: string
  /** May be empty. */
  name: string
  /** True once a person chose the name; such a topic is not named automatically any more. */
  isNameManuallyEdited: boolean
  assistantId: string | null
  /** The message after which the conversation continues. */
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
  /** Last message to copy. */
  nodeId: z.string(),
  name: z.string().optional(),
})
export type DuplicateTopic = z.infer<typeof DuplicateTopicSchema>
