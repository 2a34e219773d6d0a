import {
  createClearContextPart,
  type MessagePart,
  type MessageSnapshot,
  type MessageStatus,
  type TextPart,
  withZentriMeta,
} from '@shared/data/message'

import type { NewMessageRow } from '../../message/messageWrites'
import { type LegacyBlock, transformBlocksToParts } from './legacyBlocks'
import type { FileStore } from '../storeFile'
import { buildMessageSnapshot, legacyModelToUniqueId } from './legacyModel'
import { estimateLegacyRequestCount, mergeStats } from './legacyStats'
import type { LegacyPlace } from './legacyTree'

type LegacyRecord = Record<string, unknown>

interface MessageSurroundings extends LegacyPlace {
  id: string
  topicId: string
  blocks: readonly LegacyBlock[]
  /** Who has answered. */
  author?: Omit<MessageSnapshot, 'model'>
  createdAt: number
}

/** A message of the earlier generation, as today's table holds it. */
export async function transformMessage(
  message: LegacyRecord,
  { blocks, author, ...place }: MessageSurroundings,
  store: FileStore,
): Promise<NewMessageRow> {
  const { type, model, modelId, usage, metrics } = message
  const role = normalizeRole(message)
  const isAnswer = role === 'assistant'
  const { parts, citationReferences } = await transformBlocksToParts(blocks, store)
  if (citationReferences.length > 0) noteReferences(parts, citationReferences)
  if (type === 'clear') parts.push(createClearContextPart())
  return {
    ...place,
    role,
    data: { parts },
    status: normalizeStatus(message['status']),
    modelId: legacyModelToUniqueId(model, modelId),
    messageSnapshot: isAnswer ? buildMessageSnapshot(model, author) : null,
    stats: mergeStats(usage, metrics, isAnswer ? estimateLegacyRequestCount(blocks) : undefined),
  }
}

/** The first text carries them; without one they have nobody to speak for. */
function noteReferences(parts: MessagePart[], references: unknown[]): void {
  const index = parts.findIndex((part) => part.type === 'text')
  if (index >= 0) parts[index] = withZentriMeta(parts[index] as TextPart, { references })
}

function normalizeRole({ role, askId }: LegacyRecord): 'user' | 'assistant' | 'system' {
  if (role === 'user' || role === 'assistant' || role === 'system') return role
  return askId ? 'assistant' : 'user'
}

/** Nobody is at work on an old message any more. */
export function normalizeStatus(status: unknown): MessageStatus {
  if (status === undefined || status === null || status === 'success') return 'success'
  return status === 'error' ? 'error' : 'paused'
}
