import type { Message } from '.'
import { toContentRole } from './content'
import type { MessagePart } from './parts'
import type { ContentMessageRole, MessageSnapshot, MessageStatus, TurnOptions } from './schemas'
import type { MessageStats } from './stats'

/** A stored message in the form that windows display. */
export interface StoredUIMessage {
  id: string
  role: ContentMessageRole
  parts: MessagePart[]
  metadata: {
    parentId: string | null
    siblingsGroupId?: number
    modelId?: string
    messageSnapshot?: MessageSnapshot
    status: MessageStatus
    turnOptions?: TurnOptions
    createdAt: string
    stats?: MessageStats
    isActiveBranch?: boolean
    totalTokens?: number
  }
}

export function sharedMessageToUIMessage(message: Message): StoredUIMessage {
  const { id, role, data, parentId, siblingsGroupId, modelId, messageSnapshot, status, stats, createdAt } =
    message
  const { parts, turnOptions } = data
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
      ...(stats?.totalTokens && { totalTokens: stats.totalTokens }),
    },
  }
}
