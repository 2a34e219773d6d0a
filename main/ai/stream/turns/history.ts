import type { ChatMessage } from '@shared/ai/chat'
import type { Assistant } from '@shared/data/assistant'
import { hasClearContextPart, toContentRole } from '@shared/data/message'
import type { Model } from '@shared/data/model'

import { messageService } from '../../../data/message/MessageService'
import type { ChatRequest, CompactionSink } from '../../requests/AiRequest'

/** What a model gets of a conversation. */
export type TurnHistory = Required<Pick<ChatRequest, 'messages'>> & Pick<ChatRequest, 'retainedContext'>

/** How the work on a history gets on, for the answer that waits for it. */
export interface HistoryProgress {
  signal: AbortSignal
  /** Shows in the answer. */
  compactionSink: CompactionSink
}

export interface HistoryScope extends HistoryProgress {
  topicId: string
  /** The message that the history ends with. */
  anchorMessageId: string
  /** All that answer the turn: they get the same history. */
  models: readonly Model[]
  assistant: Assistant | undefined
}

/**
 * The conversation that led to a message. This runs within the answer, which can show that it takes its time and can be
 * stopped meanwhile: the place to put a summary before what is too long for the models.
 */
export async function resolveCompactedHistory({ anchorMessageId }: HistoryScope): Promise<TurnHistory> {
  return { messages: readHistory(anchorMessageId) }
}

/** Nothing from before the last context boundary goes along. */
function readHistory(anchorMessageId: string): ChatMessage[] {
  const path = messageService.getPathToNode(anchorMessageId)
  const boundary = path.findLastIndex(({ data }) => hasClearContextPart(data.parts))
  return path
    .slice(boundary + 1)
    .map(({ id, role, data }) => ({ id, role: toContentRole(role), parts: data.parts }))
}
