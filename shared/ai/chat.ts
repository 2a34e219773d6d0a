import type { UIMessage, UIMessageChunk } from 'ai'

import type { DataParts, MessagePart } from '../data/message/parts'
import type { MessageStats } from '../data/message/stats'

/** What comes with an answer beside its parts. */
export interface ChatMetadata {
  /** Tokens of all steps so far; each step brings a new record. */
  stats?: MessageStats
}

/** A message on its way to a model or from it; stored messages have this form inside. */
export interface ChatMessage {
  id: string
  role: UIMessage['role']
  parts: MessagePart[]
  metadata?: ChatMetadata
  /** Of a stored answer: the unique id of the model that gave it. */
  modelId?: string
}

/** A piece of an answer as the model sends it. `readUIMessageStream` of the SDK puts the pieces together. */
export type ChatChunk = UIMessageChunk<ChatMetadata, DataParts>
