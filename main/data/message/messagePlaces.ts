import { DataApiErrorFactory } from '@shared/data/api/errors'
import type { ActiveNodeStrategy, CreateMessage, DeletedMessages } from '@shared/data/message'

import { loggerService } from '../../core/logger'
import { idList } from '../db/dataSource'
import type { DbOrTx, Tx } from '../db/DbService'
import { uniqueTime } from '../db/rows'
import { topicService } from '../topic/TopicService'
import {
  getDescendantIdsTx,
  getMessagePlace,
  getMessageRow,
  getRootMessageIdTx,
  messageQueries,
  type MessageRow,
} from './messageRows'
import { deleteMessagesTx, insertMessageTx, type NewMessageRow, writeMessageTx } from './messageWrites'

/** Where messages belong in the tree of their topic, and where the conversation stands afterwards. */

const logger = loggerService.withContext('DataApi:MessageService')

type NewUserMessage = Pick<
  CreateMessage,
  'parentId' | 'data' | 'siblingsGroupId' | 'modelId' | 'messageSnapshot'
>

export interface TurnMessages {
  topicId: string
  userMessage: { mode: 'existing'; id: string } | ({ mode: 'new' } & NewUserMessage)
  placeholders: (Pick<NewMessageRow, 'data' | 'modelId' | 'messageSnapshot'> & {
    role: 'assistant'
    status: 'pending'
  })[]
}

/** Absent: where the conversation stands. Null: its beginning. */
export function findParentTx(tx: Tx, topicId: string, parentId: string | null | undefined): string {
  const { activeNodeId } = topicService.getByIdTx(tx, topicId)
  if (parentId) assertSameTopic(getMessagePlace(tx, parentId), topicId, 'create message')
  return (parentId === undefined ? activeNodeId : parentId) ?? getRootMessageIdTx(tx, topicId)
}

export function activateTx(tx: Tx, { topicId, id }: MessageRow): void {
  topicService.setActiveNodeTx(tx, topicId, id, { assumeValid: true })
}

/** Below a message of another topic it would be deleted with that topic. */
function assertSameTopic(parent: Pick<MessageRow, 'topicId'>, topicId: string, operation: string): void {
  if (parent.topicId === topicId) return
  throw DataApiErrorFactory.invalidOperation(operation, 'Parent message does not belong to this topic')
}

export function assertMayMoveTx(tx: Tx, message: MessageRow, parentId: string | null): void {
  const refuse = (reason: string) => DataApiErrorFactory.invalidOperation('move message', reason)
  if (message.parentId === null) throw refuse('the virtual root cannot be reparented')
  if (parentId === null) throw refuse('a message cannot be reparented to the virtual root slot')
  if (parentId === message.parentId) return
  if (parentId === message.id || getDescendantIdsTx(tx, message.id).includes(parentId)) {
    throw refuse('would create cycle')
  }
  assertSameTopic(getMessagePlace(tx, parentId), message.topicId, 'move message')
}

export function takeQuestionTx(
  tx: Tx,
  topicId: string,
  userMessage: TurnMessages['userMessage'],
): MessageRow {
  if (userMessage.mode === 'existing') {
    const question = getMessageRow(tx, userMessage.id)
    if (question.topicId !== topicId) throw DataApiErrorFactory.notFound('Message', question.id)
    return question
  }
  const { mode: _, ...content } = userMessage
  const parentId = findParentTx(tx, topicId, content.parentId)
  return insertMessageTx(tx, { ...content, topicId, parentId, role: 'user', status: 'success' })
}

/** The reply group for new answers to a question; 0 for its only answer. */
export function joinRepliesTx(tx: Tx, questionId: string, newCount: number): number {
  const children = messageQueries(tx).children.all({ parentIds: idList([questionId]) })
  const replies = children.filter((child) => child.role === 'assistant')
  if (replies.length + newCount < 2) return 0
  const siblingsGroupId = replies.findLast((reply) => reply.siblingsGroupId)?.siblingsGroupId ?? uniqueTime()
  for (const reply of replies) if (!reply.siblingsGroupId) writeMessageTx(tx, reply.id, { siblingsGroupId })
  return siblingsGroupId
}

/** Deletes messages with one common parent; a conversation that stood at one of them steps back. */
export function deleteAndStepBackTx(
  tx: Tx,
  { topicId, parentId }: MessageRow,
  deletion: { deletedIds: string[]; reparentedIds: string[]; activeNodeStrategy: ActiveNodeStrategy },
): DeletedMessages {
  const { deletedIds, reparentedIds, activeNodeStrategy } = deletion
  const { activeNodeId } = topicService.getByIdTx(tx, topicId)
  deleteMessagesTx(tx, deletedIds)
  const result: DeletedMessages = { deletedIds, ...(reparentedIds.length > 0 && { reparentedIds }) }
  if (!activeNodeId || !deletedIds.includes(activeNodeId)) return result
  const newActiveNodeId =
    activeNodeStrategy === 'clear' ? null : resolveActiveNodeFallbackTx(tx, topicId, parentId!)
  if (newActiveNodeId) topicService.setActiveNodeTx(tx, topicId, newActiveNodeId, { assumeValid: true })
  else topicService.clearActiveNodeTx(tx, topicId)
  logger.info('Updated topic activeNodeId after message deletion', {
    topicId,
    oldActiveNodeId: activeNodeId,
    newActiveNodeId,
  })
  return { ...result, newActiveNodeId }
}

/** The parent of what was deleted; in its place the newest other message when that is the root. */
function resolveActiveNodeFallbackTx(tx: DbOrTx, topicId: string, parentId: string): string | null {
  if (getMessagePlace(tx, parentId).role !== 'root') return parentId
  return messageQueries(tx).newestLeafOfTopic.get({ topicId })?.id ?? null
}
