import type { ChatMessage } from '@shared/ai/chat'
import {
  hasClearContextPart,
  type Message,
  sharedMessageToUIMessage,
  type StoredUIMessage,
  toContentRole,
} from '@shared/data/message'

import { messageService } from '../../../data/message/MessageService'

/**
 * The conversation that led to a message, which is the last, as a model gets it. Nothing from before the last context
 * boundary goes along.
 */
export function readHistory(anchorMessageId: string): ChatMessage[] {
  const path = messageService.getPathToNode(anchorMessageId)
  const boundary = path.findLastIndex(({ data }) => hasClearContextPart(data.parts))
  return path
    .slice(boundary + 1)
    .map(({ id, role, data }) => ({ id, role: toContentRole(role), parts: data.parts }))
}

/** The form in which a window shows a message before it has read it. */
export function toReservedUIMessage(message: Message): StoredUIMessage {
  const { metadata, ...shown } = sharedMessageToUIMessage(message)
  return { ...shown, metadata: { ...metadata, isActiveBranch: true } }
}
