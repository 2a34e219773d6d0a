import type { ChatMessage } from '@shared/ai/chat'
import { hasClearContextPart, type Message, toContentRole } from '@shared/data/message'
import type { ReservedMessage } from '@shared/ipc/aiStream'

import { messageService } from '../../../data/services/MessageService'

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
export function toReservedUIMessage(message: Message): ReservedMessage {
  const { id, role, data, parentId, siblingsGroupId, modelId, messageSnapshot, status, stats, createdAt } =
    message
  const { parts, turnOptions } = data
  const totalTokens = stats?.totalTokens
  return {
    id,
    role: toContentRole(role),
    parts,
    metadata: {
      parentId,
      ...(siblingsGroupId && { siblingsGroupId }),
      ...(modelId && { modelId }),
      ...(messageSnapshot && { messageSnapshot }),
      status,
      ...(turnOptions && { turnOptions }),
      createdAt,
      ...(stats && { stats }),
      isActiveBranch: true,
      ...(totalTokens && { totalTokens }),
    },
  }
}
