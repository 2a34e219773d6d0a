import { z } from 'zod'

import type { MessageStats } from './stats'
import {
  ContentMessageRoleSchema,
  type ContentMessageRole,
  MessageDataSchema,
  type MessageData,
  type MessageRole,
  type MessageSnapshot,
  MessageSnapshotSchema,
  type MessageStatus,
  MessageStatusSchema,
} from './schemas'

export * from './approvals'
export * from './content'
export * from './externalText'
export * from './meta'
export * from './partModel'
export * from './parts'
export * from './schemas'
export * from './stats'
export * from './toolOutput'
export * from './uiMessage'

/**
 * A message of a topic. The messages of a topic form a tree below one root; answers to the same question are
 * siblings that share a `siblingsGroupId`.
 */
export interface Message {
  id: string
  topicId: string
  /** Null only for the root. */
  parentId: string | null
  role: MessageRole
  data: MessageData
  searchableText: string
  status: MessageStatus
  /** 0 outside any reply group. */
  siblingsGroupId: number
  /** The unique id of the model that answered. */
  modelId: string | null
  messageSnapshot: MessageSnapshot | null
  stats: MessageStats | null
  compactionSummary: string | null
  createdAt: string
  updatedAt: string
}

/** A message in the overview of a whole topic. */
export interface MessageTreeNode {
  id: string
  parentId: string
  role: ContentMessageRole
  isContextBoundary?: true
  /** An empty user message at the end of a branch: the user is expected to write there. */
  isAwaitingInput?: true
  preview: string
  modelId: string | null
  status: MessageStatus
  createdAt: string
  hasChildren: boolean
}

interface MessageSiblingsGroup {
  parentId: string
  siblingsGroupId: number
  /** Oldest first. */
  nodes: Omit<MessageTreeNode, 'parentId'>[]
}

export interface MessageTree {
  rootId: string
  activeNodeId: string | null
  nodes: MessageTreeNode[]
  siblingsGroups: MessageSiblingsGroup[]
}

export interface BranchMessage {
  message: Message
  /** The other messages of its reply group, if they were requested. */
  siblingsGroup?: Message[]
}

/**
 * A page of a branch, oldest message first. The first page has the newest messages; `nextCursor` leads to older ones.
 */
export interface BranchMessagesPage {
  items: BranchMessage[]
  nextCursor?: string
  activeNodeId: string | null
  assistantId: string | null
}

export interface DeletedMessages {
  deletedIds: string[]
  /** Children that moved up to the parent of what was deleted. */
  reparentedIds?: string[]
  /** Absent when the active node stayed, null when none is left. */
  newActiveNodeId?: string | null
}

export const CreateMessageSchema = z.strictObject({
  /** Absent: the topic's active node. Null: the beginning of the topic. */
  parentId: z.string().nullish(),
  role: ContentMessageRoleSchema,
  data: MessageDataSchema,
  status: MessageStatusSchema.optional(),
  siblingsGroupId: z.number().int().nonnegative().optional(),
  modelId: z.string().nullish(),
  messageSnapshot: MessageSnapshotSchema.nullish(),
  /** Default true: the conversation continues after this message. */
  setAsActive: z.boolean().optional(),
})
export type CreateMessage = z.infer<typeof CreateMessageSchema>

export const UpdateMessageSchema = z.strictObject({
  /** Missing members keep their values. */
  data: MessageDataSchema.partial().optional(),
  parentId: z.string().nullish(),
  siblingsGroupId: z.number().int().nonnegative().optional(),
  status: MessageStatusSchema.optional(),
})
export type UpdateMessage = z.infer<typeof UpdateMessageSchema>

export const ActiveNodeStrategySchema = z.enum(['parent', 'clear'])
export type ActiveNodeStrategy = z.infer<typeof ActiveNodeStrategySchema>
