import { z } from 'zod'

import {
  type ContentMessageRole,
  ContentMessageRoleSchema,
  type MessageData,
  MessageDataSchema,
  type MessageSnapshot,
  MessageSnapshotSchema,
  type MessageStats,
  type MessageStatus,
  MessageStatusSchema,
} from '../message'

/** A message of an agent session. Sessions are plain lists in order of time, without branches. */
export interface AgentSessionMessage {
  id: string
  sessionId: string
  role: ContentMessageRole
  data: MessageData
  searchableText: string
  status: MessageStatus
  /** The unique id of the model that answered. */
  modelId: string | null
  messageSnapshot: MessageSnapshot | null
  stats: MessageStats | null
  /** Token with which the agent's program resumes the conversation after this message. */
  runtimeResumeToken: string | null
  createdAt: string
  updatedAt: string
}

export const AgentSessionMessagesListQuerySchema = z.strictObject({
  cursor: z.string().optional(),
  /** The first page begins at this message. */
  messageId: z.string().min(1).optional(),
  limit: z.int().positive().max(200).optional(),
  /** Sends placeholders instead of large tool outputs. */
  deferToolOutputs: z.boolean().optional(),
})
export type AgentSessionMessagesListQuery = z.infer<typeof AgentSessionMessagesListQuerySchema>

export const CreateAgentSessionMessageSchema = z.strictObject({
  id: z.string().optional(),
  role: ContentMessageRoleSchema,
  data: MessageDataSchema,
  status: MessageStatusSchema.optional(),
  modelId: z.string().nullish(),
  messageSnapshot: MessageSnapshotSchema.nullish(),
})
export type CreateAgentSessionMessage = z.infer<typeof CreateAgentSessionMessageSchema>

export const UpdateAgentSessionMessageSchema = z.strictObject({ data: MessageDataSchema })
export type UpdateAgentSessionMessage = z.infer<typeof UpdateAgentSessionMessageSchema>
