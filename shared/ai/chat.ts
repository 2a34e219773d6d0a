import type { UIMessage, UIMessageChunk } from 'ai'

import type { DataParts, MessagePart } from '../data/message/parts'
import type { MessageStats } from '../data/message/stats'

/** Metadata of an answer, streamed beside its parts. */
export interface ChatMetadata {
  /** Token counts of all steps so far; each step replaces the record. */
  stats?: MessageStats
}

/** A message as it is sent to a model or received from it; stored messages hold the same fields. */
export interface ChatMessage {
  id: string
  role: UIMessage['role']
  parts: MessagePart[]
  metadata?: ChatMetadata
  /** Unique id of the model that wrote a stored answer. */
  modelId?: string
}

/** A stream chunk of an answer; `LiveMessage` puts the chunks together. */
export type ChatChunk = UIMessageChunk<ChatMetadata, DataParts>
