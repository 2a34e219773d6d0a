import type { CursorPage } from '@shared/data/api/define'
import { DataApiErrorFactory } from '@shared/data/api/errors'
import {
  type ActiveNodeStrategy,
  applyApprovalDecisions,
  type ApprovalDecision,
  approvalIdOf,
  type BranchMessagesPage,
  completeApprovalWait,
  type CreateMessage,
  type DeletedMessages,
  isToolUIPart,
  mergeMessageRuntimeStats,
  type Message,
  type MessageData,
  type MessagePart,
  type MessageStats,
  type MessageStatus,
  type MessageTree,
  projectMessagePartsForRenderer,
  type UpdateMessage,
} from '@shared/data/message'
import type { TopicMessageHit } from '@shared/data/search'
import type { Topic } from '@shared/data/topic'

import { Emitter } from '../../core/lifecycle'
import { loggerService } from '../../core/logger'
import { shareThread } from '../../core/shareThread'
import { notifyDataApiDataChange } from '../api/dataChange'
import { applicationDatabase, type DataSource, isOneOf } from '../db/dataSource'
import { changesOf, uniqueTime } from '../db/rows'
import { chatMessageFileRefTable, messageTable } from '../db/schema'
import { registerDataService } from '../registry'
import { type MessageSearch, searchWithCursor } from '../search/searchWithCursor'
import { topicMessages } from '../search/topicMessages'
import { topicService } from '../topic/TopicService'
import {
  activateTx,
  assertMayMoveTx,
  deleteAndStepBackTx,
  findParentTx,
  joinRepliesTx,
  takeQuestionTx,
  type TurnMessages,
} from './messagePlaces'
import {
  getDescendantIdsTx,
  getMessagePlace,
  getMessageRow,
  getPathRowsToNodeTx,
  getRootMessageIdTx,
  isAwaitingInputLeafTx,
  messageQueries,
  type MessageRow,
  readPathIds,
  readPathUp,
  readRowsInOrder,
  readSiblings,
  rowToMessage,
} from './messageRows'
import { buildMessageTree, readTreeMessages } from './messageTree'
import {
  deleteMessagesTx,
  insertMessageTx,
  reparentChildrenTx,
  withWholeOutputs,
  writeMessageTx,
} from './messageWrites'

const logger = loggerService.withContext('DataApi:MessageService')

const DEFAULT_PAGE_SIZE = 50
const MAX_PAGE_SIZE = 200
/** With long outputs of tools, so many take a few milliseconds. */
const PATH_SLICE = 20

/**
 * The messages of topics. Each topic has one root without content; every other message has a parent in the
 * same topic. The topic names its active node, the message from which the conversation goes on.
 */
export class MessageService {
  private readonly finalized = new Emitter<string>()
  /** With the id of an answer that has just been stored whole. Listeners may still add to its stats. */
  readonly onDidFinalize = this.finalized.event
  private readonly deleted = new Emitter<readonly string[]>()
  /** With the ids of messages that are gone while their topic stays. */
  readonly onDidDelete = this.deleted.event

  constructor(private readonly database: DataSource = applicationDatabase) {}

  // ---- reading ----------------------------------------------------------------------------------------

  getById(id: string): Message {
    return rowToMessage(getMessageRow(this.database.getDb(), id))
  }

  /** The active path with all that branches off it, and the side branches down to `depth` levels. */
  async getTree(
    topicId: string,
    { rootId: startId, nodeId, depth = -1 }: TreeQuery = {},
  ): Promise<MessageTree> {
    const db = this.database.getDb()
    const { activeNodeId } = topicService.getByIdTx(db, topicId)
    for (const id of [startId, nodeId]) if (id !== undefined) getMessagePlace(db, id, topicId)
    const rootId = getRootMessageIdTx(db, topicId)
    const messages = await readTreeMessages(db, topicId)
    const tree = await buildMessageTree(rootId, messages, {
      startId,
      activeNodeId: nodeId ?? activeNodeId,
      depth,
    })
    return { rootId, activeNodeId, ...tree }
  }

  /** The newest part of a branch; the cursor is the oldest message that the window has. */
  getBranchMessages(topicId: string, query: BranchQuery = {}): BranchMessagesPage {
    const db = this.database.getDb()
    const { activeNodeId, assistantId } = topicService.getByIdTx(db, topicId)
    const { nodeId = activeNodeId, cursor, includeSiblings, deferToolOutputs } = query
    const toMessage = deferToolOutputs ? rowToRendererMessage : rowToMessage
    const limit = Math.min(query.limit ?? DEFAULT_PAGE_SIZE, MAX_PAGE_SIZE)
    const endId = cursor ? getMessagePlace(db, cursor, topicId).parentId : nodeId
    if (nodeId && nodeId !== activeNodeId) getMessagePlace(db, nodeId, topicId)
    const path = endId ? readPathUp(db, endId, { topicId, count: limit + 1 }) : []
    const rows = path.filter((row) => row.role !== 'root')
    const page = rows.slice(0, limit).reverse()
    const siblingsOf = includeSiblings ? readSiblings(db, page) : undefined
    return {
      items: page.map((row) => {
        const siblingsGroup = siblingsOf?.get(row.id)?.map(toMessage)
        return siblingsGroup ? { message: toMessage(row), siblingsGroup } : { message: toMessage(row) }
      }),
      ...(rows.length > limit && { nextCursor: page[0]!.id }),
      activeNodeId,
      assistantId,
    }
  }

  /** The conversation that led to a message, from there back to its beginning. Others have their turn in between. */
  async *readPathBack(id: string): AsyncGenerator<Message> {
    const db = this.database.getDb()
    const ids = readPathIds(db, id)
    for (let start = 0; start < ids.length; start += PATH_SLICE) {
      await shareThread()
      yield* readRowsInOrder(db, ids.slice(start, start + PATH_SLICE)).map(rowToMessage)
    }
  }

  /** From the first message through `nodeId` to the newest end below it. */
  getPathThrough(topicId: string, nodeId: string): Message[] {
    const db = this.database.getDb()
    getMessagePlace(db, nodeId, topicId)
    const leaf = messageQueries(db).newestLeaf.get({ id: nodeId })
    const path = getPathRowsToNodeTx(db, leaf?.id ?? nodeId, { topicId })
    const end = path.at(-1)!
    if (end.id !== nodeId) {
      // Where several models answered at once, the conversation went on from the first of them.
      const first = readSiblings(db, [end])
        .get(end.id)
        ?.find(({ createdAt }) => createdAt === end.createdAt)
      if (first) path.splice(-1, 1, first)
    }
    return path.map(rowToMessage)
  }

  /** By their text, newest first; in one topic or in all. */
  search({ topicId, ...search }: MessageSearch & { topicId?: string }): Promise<CursorPage<TopicMessageHit>> {
    return searchWithCursor(this.database.getDb(), topicMessages(topicId), search)
  }

  isAwaitingInputLeaf(id: string, topicId: string): boolean {
    const db = this.database.getDb()
    const row = messageQueries(db).byId.get({ id })
    return row?.topicId === topicId && isAwaitingInputLeafTx(db, row)
  }

  getDescendantIds(id: string): string[] {
    return getDescendantIdsTx(this.database.getDb(), id)
  }

  // ---- writing ----------------------------------------------------------------------------------------

  create(topicId: string, { setAsActive = true, ...input }: CreateMessage): Message {
    const latest = topicService.getLatest()
    const row = this.database.withWriteTx((tx) => {
      const parentId = findParentTx(tx, topicId, input.parentId)
      const created = insertMessageTx(tx, { status: 'pending', ...input, topicId, parentId })
      if (setAsActive) activateTx(tx, created)
      return created
    })
    const { id, role } = row
    logger.info('Created message', { id, topicId, role, setAsActive })
    announce('membership', [id], topicId)
    this.announceToLists(row, latest)
    return rowToMessage(row)
  }

  /** An alternative to a message, in one reply group with it. */
  createSibling(sourceId: string, data: MessageData): Message {
    const row = this.database.withWriteTx((tx) => {
      const source = getMessagePlace(tx, sourceId)
      const { topicId, parentId, role } = source
      if (parentId === null) {
        throw DataApiErrorFactory.invalidOperation(
          'create sibling of the virtual root',
          'the virtual root has no siblings',
        )
      }
      const siblingsGroupId = source.siblingsGroupId || uniqueTime()
      if (!source.siblingsGroupId) writeMessageTx(tx, sourceId, { siblingsGroupId })
      const status = role === 'user' ? 'success' : 'pending'
      const created = insertMessageTx(tx, { topicId, parentId, role, data, status, siblingsGroupId })
      activateTx(tx, created)
      return created
    })
    const { id: newId, topicId, parentId, siblingsGroupId } = row
    logger.info('Created sibling message', { sourceId, newId, parentId, siblingsGroupId })
    announce('membership', [newId], topicId)
    return rowToMessage(row)
  }

  /** An empty user message below an answer, where the user is going to write. */
  reserveBranch(anchorId: string, shouldActivate = true): Message {
    const row = this.database.withWriteTx((tx) => {
      const { topicId, role } = getMessagePlace(tx, anchorId)
      if (role !== 'assistant') {
        throw DataApiErrorFactory.invalidOperation(
          'reserve branch',
          'the branch anchor must be an assistant message',
        )
      }
      const created = insertMessageTx(tx, {
        topicId,
        parentId: anchorId,
        role: 'user',
        data: { parts: [] },
        status: 'success',
      })
      if (shouldActivate) activateTx(tx, created)
      return created
    })
    const { id: branchId, topicId } = row
    logger.info('Reserved message branch', { anchorId, branchId, topicId, activate: shouldActivate })
    announce('membership', [branchId], topicId)
    return rowToMessage(row)
  }

  /** Writes what differs. Members of `data` that the input leaves out stay as they are. */
  update(id: string, { data, parentId, siblingsGroupId, status }: UpdateMessage): Message {
    const { row, changed } = this.database.withWriteTx((tx) => {
      const current = getMessageRow(tx, id)
      if (parentId !== undefined) assertMayMoveTx(tx, current, parentId)
      const changes = changesOf(current, {
        data: data && withWholeOutputs(tx, { ...current.data, ...data }),
        parentId,
        siblingsGroupId,
        status,
      })
      if (!changes) return { row: current, changed: [] }
      writeMessageTx(tx, id, changes)
      return { row: getMessageRow(tx, id), changed: Object.keys(changes) }
    })
    if (changed.length > 0) {
      logger.info('Updated message', { id, changes: changed })
      announce('projection', [id], row.topicId)
    }
    return rowToMessage(row)
  }

  // ---- a turn of the conversation ---------------------------------------------------------------------

  /**
   * Stores the question of a turn, unless it is there already, and one empty answer for each model. All
   * answers to one question, those of earlier turns too, form a reply group.
   */
  createUserMessageWithPlaceholders({ topicId, userMessage, placeholders }: TurnMessages): {
    userMessage: Message
    placeholders: Message[]
  } {
    const latest = topicService.getLatest()
    const { question, answers } = this.database.withWriteTx((tx) => {
      const asked = takeQuestionTx(tx, topicId, userMessage)
      const siblingsGroupId = joinRepliesTx(tx, asked.id, placeholders.length)
      const createdAt = Date.now()
      const reserved = placeholders.map((placeholder) =>
        insertMessageTx(tx, { ...placeholder, topicId, parentId: asked.id, siblingsGroupId, createdAt }),
      )
      activateTx(tx, reserved[0] ?? asked)
      return { question: asked, answers: reserved }
    })
    announce(
      'membership',
      [question, ...answers].map((row) => row.id),
      topicId,
    )
    this.announceToLists(question, latest)
    return { userMessage: rowToMessage(question), placeholders: answers.map(rowToMessage) }
  }

  /**
   * Lists of topics treat those that nobody has written in as if they weren't there, and by date they begin with the
   * one that was written in last. Whoever goes on with that one changes nothing in them.
   */
  private announceToLists({ topicId, parentId }: MessageRow, latest: Topic | null): void {
    const isBeginning = parentId && getMessagePlace(this.database.getDb(), parentId).role === 'root'
    const isFirst = latest?.id === topicId && isToday(new Date(latest.updatedAt))
    if (isBeginning || !isFirst) topicService.announceChange(topicId)
  }

  /** The end of an answer, however it ended. */
  finalizeAssistantMessage(id: string, { data, status, runtimeStats }: FinalAnswer): void {
    const topicId = this.database.withWriteTx((tx) => {
      const { topicId, role, stats } = getMessagePlace(tx, id)
      if (role !== 'assistant') {
        throw DataApiErrorFactory.invalidOperation(
          'finalize message',
          'only assistant messages can be finalized',
        )
      }
      const newStats = mergeMessageRuntimeStats(stats, runtimeStats) ?? null
      writeMessageTx(tx, id, { data, status, stats: newStats })
      return topicId
    })
    this.finalized.fire(id)
    announce('projection', [id], topicId)
  }

  /** What came before the message, in short, for models. The message itself counts as unchanged. */
  setCompactionSummary(id: string, compactionSummary: string | null): void {
    this.database.withWriteTx((tx) => {
      const { updatedAt } = getMessagePlace(tx, id)
      writeMessageTx(tx, id, { compactionSummary, updatedAt })
    })
  }

  /** While a turn runs: its message isn't written yet, but the file must not be cleaned up. */
  addToolOutputFileRef(messageId: string, fileEntryId: string): boolean {
    return this.database.withWriteTx((tx) => {
      if (!messageQueries(tx).byId.get({ id: messageId })) return false
      const { changes } = tx
        .insert(chatMessageFileRefTable)
        .values({ fileEntryId, sourceId: messageId, role: 'tool_output' })
        .onConflictDoNothing()
        .run()
      return changes > 0
    })
  }

  /** Null when the message is gone. An answer that comes twice counts as settled the second time. */
  applyToolApprovalDecisions(
    anchorId: string,
    decisions: readonly ApprovalDecision[],
  ): ApprovalResult | null {
    const completedAt = Date.now()
    const result = this.database.withWriteTx((tx) => {
      const message = messageQueries(tx).byId.get({ id: anchorId })
      if (!message) return null
      const { data, stats } = message
      const idsOf = (isWaiting: boolean) => {
        const calls = data.parts.filter(isToolUIPart)
        const chosen = calls.filter((part) => (part.state === 'approval-requested') === isWaiting)
        const approvalIds = new Set(chosen.map(approvalIdOf))
        return decisions.map((decision) => decision.approvalId).filter((id) => approvalIds.has(id))
      }
      const parts = applyApprovalDecisions(data.parts, decisions)
      const appliedApprovalIds = idsOf(true)
      if (appliedApprovalIds.length > 0) {
        const newStats = appliedApprovalIds.reduce(
          (merged, approvalId) => completeApprovalWait(merged, approvalId, completedAt),
          stats ?? undefined,
        )
        writeMessageTx(tx, anchorId, { data: { ...data, parts }, stats: newStats ?? null })
      }
      return { parts, appliedApprovalIds, alreadySettledApprovalIds: idsOf(false) }
    })
    if (result?.appliedApprovalIds.length) announce('projection', [anchorId])
    return result
  }

  /** Answers that nobody is writing any more, when the application has just started. */
  findPendingAssistantMessageIds(): string[] {
    return messageQueries(this.database.getDb())
      .pendingAnswers.all()
      .map((row) => row.id)
  }

  markMessagesError(ids: readonly string[]): void {
    if (ids.length === 0) return
    this.database
      .getDb()
      .update(messageTable)
      .set({ status: 'error' })
      .where(isOneOf(messageTable.id, ids))
      .run()
    announce('projection', [...ids])
  }

  // ---- deleting ---------------------------------------------------------------------------------------

  /** With `cascade` all that lies below goes too; otherwise it moves up to the message's parent. */
  delete(
    id: string,
    cascade = false,
    activeNodeStrategy: ActiveNodeStrategy = 'parent',
    awaitingInputOnly = false,
  ): DeletedMessages {
    const result = this.database.withWriteTx((tx) => {
      const message = getMessageRow(tx, id)
      if (message.parentId === null) {
        throw DataApiErrorFactory.invalidOperation(
          'delete root message',
          'the virtual root cannot be deleted',
        )
      }
      if (awaitingInputOnly && !isAwaitingInputLeafTx(tx, message)) {
        throw DataApiErrorFactory.invalidOperation(
          'delete awaiting-input message',
          'the message is no longer an empty user leaf',
        )
      }
      const reparentedIds = cascade ? [] : reparentChildrenTx(tx, [message])
      const deletedIds = cascade ? [id, ...getDescendantIdsTx(tx, id)] : [id]
      return deleteAndStepBackTx(tx, message, { deletedIds, reparentedIds, activeNodeStrategy })
    })
    const { deletedIds, reparentedIds } = result
    if (cascade) logger.info('Cascade deleted messages', { rootId: id, count: deletedIds.length })
    else {
      const reparentedCount = reparentedIds?.length ?? 0
      logger.info('Deleted message with reparenting', { id, reparentedCount })
    }
    this.afterDeletion(deletedIds)
    return result
  }

  /** Every answer of the group to which `id` belongs; what follows them moves up to their question. */
  deleteReplyGroup(id: string): DeletedMessages {
    const refuse = (reason: string) => DataApiErrorFactory.invalidOperation('delete message group', reason)
    const result = this.database.withWriteTx((tx) => {
      const message = getMessageRow(tx, id)
      if (message.parentId === null || message.role !== 'assistant') {
        throw refuse('only an assistant reply can identify a reply group')
      }
      const siblings = readSiblings(tx, [message]).get(id) ?? []
      const targets = [message, ...siblings.filter((sibling) => sibling.role === 'assistant')]
      if (targets.some((target) => target.status === 'pending')) {
        throw refuse('a reply in the group is still generating')
      }
      const reparentedIds = reparentChildrenTx(tx, targets)
      const deletedIds = targets.map((target) => target.id)
      return deleteAndStepBackTx(tx, message, { deletedIds, reparentedIds, activeNodeStrategy: 'parent' })
    })
    const { deletedIds, reparentedIds } = result
    logger.info('Deleted assistant reply group with reparenting', {
      count: deletedIds.length,
      reparentedCount: reparentedIds?.length ?? 0,
    })
    this.afterDeletion(deletedIds)
    return result
  }

  clearTopicMessages(topicId: string): { deletedIds: string[] } {
    const deletedIds = this.database.withWriteTx((tx) => {
      getRootMessageIdTx(tx, topicId)
      const ids = messageQueries(tx)
        .ofTopic.all({ topicId })
        .map((row) => row.id)
      if (ids.length > 0) {
        deleteMessagesTx(tx, ids)
        topicService.clearActiveNodeTx(tx, topicId)
      }
      return ids
    })
    if (deletedIds.length > 0) {
      logger.info('Cleared topic messages', { topicId, count: deletedIds.length })
      this.afterDeletion(deletedIds, topicId)
    }
    return { deletedIds }
  }

  private afterDeletion(ids: string[], topicId?: string): void {
    this.deleted.fire(ids)
    announce('membership', ids, topicId)
  }
}

export const messageService = new MessageService()
registerDataService('MessageService', messageService)

interface TreeQuery {
  rootId?: string
  nodeId?: string
  depth?: number
}

interface BranchQuery {
  nodeId?: string
  cursor?: string
  limit?: number
  includeSiblings?: boolean
  deferToolOutputs?: boolean
}

function rowToRendererMessage(row: MessageRow): Message {
  const message = rowToMessage(row)
  const parts = projectMessagePartsForRenderer(message.data.parts, row.topicId, row.id)
  return parts === message.data.parts ? message : { ...message, data: { ...message.data, parts } }
}

const isToday = (date: Date): boolean => date.toDateString() === new Date().toDateString()

interface FinalAnswer {
  data: MessageData
  status: MessageStatus
  runtimeStats?: MessageStats
}

interface ApprovalResult {
  parts: MessagePart[]
  appliedApprovalIds: string[]
  alreadySettledApprovalIds: string[]
}

/** Without the topic the windows read the messages of all that they show again. */
function announce(kind: 'membership' | 'projection', entityIds: string[], topicId?: string): void {
  notifyDataApiDataChange([
    { endpoint: '/topics/:topicId/messages', ...(topicId && { params: { topicId } }), kind, entityIds },
    { endpoint: '/topics/:topicId/tree', ...(topicId && { params: { topicId } }) },
    { endpoint: '/messages/:id', entityIds },
  ])
}
