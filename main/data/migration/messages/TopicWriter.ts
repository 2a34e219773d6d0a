import { extractPreview, type MessageSnapshot } from '@shared/data/message'
import { isRecord } from '@shared/utils/isRecord'
import { eq } from 'drizzle-orm'
import { v4 } from 'uuid'

import { application } from '../../../core/application'
import { topicTable } from '../../db/schema'
import { getRootMessageIdTx } from '../../message/messageRows'
import { createRootMessageTx, insertMessageTx, type NewMessageRow } from '../../message/messageWrites'
import { isUsableId, readList, readText, readTime } from '../legacyValues'
import type { MigrationContext } from '../types'
import { writeTogether } from '../writeEach'
import type { BlockIndex } from './BlockIndex'
import type { LegacyBlock } from './legacyBlocks'
import type { FileStore } from '../storeFile'
import { transformMessage } from './legacyMessage'
import { buildMessageTree, type LegacyPlace } from './legacyTree'
import type { ListedTopic } from './topicOwners'

type LegacyRecord = Record<string, unknown>
type LegacyMessage = LegacyRecord & { id: string; askId?: string; foldSelected: boolean }
type NewTopic = typeof topicTable.$inferInsert & { id: string; name: string; createdAt: number }

/** How many messages are converted and written at once. */
const BATCH_SIZE = 200

/** Writes one topic after the other; of a long one only a part is in memory. */
export class TopicWriter {
  private readonly files: FileStore
  private readonly messageIds = new Set<string>()
  /** Those that were reported. */
  private readonly unusableModels = new Set<string>()
  private done = 0

  constructor(
    private readonly context: MigrationContext,
    private readonly blocks: BlockIndex,
    private readonly total: number,
  ) {
    this.files = { database: context.database, filesFolder: application.getPath('feature.files.data') }
  }

  async write(record: unknown, { owner, time, orderKey }: ListedTopic & { orderKey: string }): Promise<void> {
    const { context } = this
    this.done += 1
    if (!isRecord(record)) return context.skip('damaged', '')
    const known = owner?.topic ?? record
    const assistantId = context.ids.get('assistant', owner?.assistant['id'])
    const createdAt = readTime(known['createdAt']) ?? (time || Date.now())
    const topic: NewTopic = {
      id: isUsableId(record['id']) ? record['id'] : v4(),
      name: readText(known['name']) ?? '',
      isNameManuallyEdited: known['isNameManuallyEdited'] === true,
      assistantId,
      orderKey,
      createdAt,
      updatedAt: Math.max(time, createdAt),
    }
    context.database.withWriteTx((tx) => {
      tx.insert(topicTable).values(topic).run()
      createRootMessageTx(tx, topic.id)
    })
    context.ids.set('topic', String(record['id']), topic.id)
    const author = assistantId && owner ? authorOf(owner.assistant, assistantId) : {}
    const end = await this.writeMessages(this.readMessages(record['messages'], topic.name), { topic, author })
    context.database.withWriteTx((tx) =>
      tx
        .update(topicTable)
        .set({ ...topic, ...end })
        .where(eq(topicTable.id, topic.id))
        .run(),
    )
  }

  /** With ids that no other message has. A question that got a new one keeps the answers that follow it. */
  private readMessages(listed: unknown, topicName: string): LegacyMessage[] {
    const latest = new Map<unknown, string>()
    return readList(listed).flatMap((message) => {
      if (!isRecord(message)) {
        this.context.skip('damaged', topicName)
        return []
      }
      const askId = latest.get(message['askId']) ?? readText(message['askId'])
      const id = isUsableId(message['id']) && !this.messageIds.has(message['id']) ? message['id'] : v4()
      this.messageIds.add(id)
      latest.set(message['id'], id)
      return { ...message, id, askId, foldSelected: message['foldSelected'] === true }
    })
  }

  /** Answers what the topic gets to know by it. */
  private async writeMessages(
    messages: readonly LegacyMessage[],
    { topic, author }: { topic: NewTopic; author: Author },
  ): Promise<Pick<NewTopic, 'name' | 'activeNodeId'>> {
    const { context } = this
    const { places, activeNodeId } = buildMessageTree(messages)
    const rootId = getRootMessageIdTx(context.database.getDb(), topic.id)
    /** A message that couldn't be written leaves its place to the one above it. */
    const standIns = new Map<string | null, string>([[null, rootId]])
    const present = (id: string | null) => standIns.get(id) ?? id!
    const timeOf = risingTimes(topic.createdAt)
    let { name } = topic
    for (let from = 0; from < messages.length; from += BATCH_SIZE) {
      const rows: NewMessageRow[] = []
      for (const message of messages.slice(from, from + BATCH_SIZE)) {
        const place = places.get(message.id)!
        const createdAt = timeOf(message, place)
        const blocks = this.readBlocks(message, name)
        const content = await transformMessage(message, { blocks, author }, this.files)
        this.reportModel(message, content)
        rows.push({ ...place, id: message.id, topicId: topic.id, createdAt, ...content })
      }
      name ||= extractPreview(rows.flatMap(({ role, data }) => (role === 'user' ? data.parts : [])))
      const topicName = name
      writeTogether(context, rows, {
        nameOf: () => topicName,
        write: (tx, row) => void insertMessageTx(tx, { ...row, parentId: present(row.parentId ?? null) }),
        onLeftOut: (row) => standIns.set(row.id!, present(row.parentId ?? null)),
      })
      this.done += rows.length
      await context.progress(this.done / this.total)
    }
    const end = present(activeNodeId)
    return { name, activeNodeId: end === rootId ? null : end }
  }

  private readBlocks(message: LegacyMessage, topicName: string): LegacyBlock[] {
    const ids = readList(message['blocks'] ?? Object.values(message).find(isListOfTexts))
    const blocks = this.blocks.read(ids)
    if (blocks.length < ids.length) this.context.warn('incomplete_message', topicName)
    const { content } = message
    return blocks.length > 0 || !content ? blocks : [{ type: 'main_text', content }]
  }

  private reportModel({ model }: LegacyMessage, { modelId }: Pick<NewMessageRow, 'modelId'>): void {
    const name = isRecord(model) && !modelId ? readText(model['id']) : undefined
    if (!name || this.unusableModels.has(name)) return
    this.unusableModels.add(name)
    this.context.warn('unusable_model', name)
  }
}

/** Who doesn't call them blocks has no other such list. */
const isListOfTexts = (value: unknown): boolean =>
  readList(value).length > 0 && readList(value).every((member) => typeof member === 'string')

type Author = Omit<MessageSnapshot, 'model'>

const authorOf = ({ name, emoji }: LegacyRecord, id: string): Author => ({
  id,
  name: readText(name),
  emoji: readText(emoji),
})

/** Answers to one question are shown by their times, and several began in the same millisecond. */
function risingTimes(start: number) {
  const latestOf = new Map<number, number>()
  let previous = start
  return (message: LegacyRecord, { siblingsGroupId }: LegacyPlace): number => {
    previous = readTime(message['createdAt']) ?? previous
    if (!siblingsGroupId) return previous
    const time = Math.max(previous, (latestOf.get(siblingsGroupId) ?? 0) + 1)
    latestOf.set(siblingsGroupId, time)
    return time
  }
}
