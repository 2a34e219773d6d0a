import {
  type ContentMessageRole,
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

type LegacyRecord = Record<string, unknown>

type Content = 'role' | 'data' | 'status' | 'modelId' | 'messageSnapshot' | 'stats'

/** What a message of the earlier generation says, as today's tables hold it. `author` is who has answered. */
export async function transformMessage(
  message: LegacyRecord,
  { blocks, author }: { blocks: readonly LegacyBlock[]; author?: Omit<MessageSnapshot, 'model'> },
  store: FileStore,
): Promise<Pick<NewMessageRow, Content> & { role: ContentMessageRole }> {
  const { type, model, modelId, usage, metrics } = message
  const role = normalizeRole(message)
  const isAnswer = role === 'assistant'
  const { parts, citationReferences } = await transformBlocksToParts(blocks, store)
  if (citationReferences.length > 0) noteReferences(parts, citationReferences)
  if (type === 'clear') parts.push(createClearContextPart())
  return {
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

function normalizeRole({ role, askId }: LegacyRecord): ContentMessageRole {
  if (role === 'user' || role === 'assistant' || role === 'system') return role
  // Whatever other word there was, for an agent or a tool: it wasn't the person.
  return role || askId ? 'assistant' : 'user'
}

/** Nobody is at work on an old message any more. */
function normalizeStatus(status: unknown): MessageStatus {
  if (status === undefined || status === null || status === 'success') return 'success'
  return status === 'error' ? 'error' : 'paused'
}
