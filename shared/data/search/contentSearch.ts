import { z } from 'zod'

import type { CursorPage } from '../api/define'

/** Kinds of messages that can be searched; each has its own pages of results. */
export const ContentSourceSchema = z.enum(['topic-message', 'session-message'])
export type ContentSource = z.infer<typeof ContentSourceSchema>

type ContentRole = 'user' | 'assistant' | 'system'

interface MessageHit {
  messageId: string
  role: ContentRole
  /** The lines that contain the search terms, shortened. */
  snippet: string
  createdAt: string
}

export interface TopicMessageHit extends MessageHit {
  sourceType: 'topic'
  topicId: string
  topicName: string
  topicAssistantId?: string
  topicCreatedAt: string
  topicUpdatedAt: string
}

export interface SessionMessageHit extends MessageHit {
  sourceType: 'session'
  sessionId: string
  sessionName: string
  agentId?: string
  agentName?: string
}

export type ContentSearchGroup =
  | ({ sourceType: 'topic-message' } & CursorPage<TopicMessageHit>)
  | ({ sourceType: 'session-message' } & CursorPage<SessionMessageHit>)

/** Newest messages first. */
export interface ContentSearchResult {
  query: string
  groups: ContentSearchGroup[]
}
