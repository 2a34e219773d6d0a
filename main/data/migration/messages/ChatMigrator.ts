import { isRecord } from '@shared/utils/isRecord'
import { count, ne } from 'drizzle-orm'

import { messageTable, topicTable } from '../../db/schema'
import { readList, readTime } from '../legacyValues'
import type { MigrationContext, Migrator } from '../types'
import { BlockIndex } from './BlockIndex'
import { findTopicOwners, type ListedTopic, orderTopics } from './topicOwners'
import { TopicWriter } from './TopicWriter'

/** Conversations with all their branches. Topics and messages are counted together. */
export class ChatMigrator implements Migrator {
  readonly id = 'chat'
  /** As their table has them. */
  private readonly topics: ListedTopic[] = []
  private found = 0

  async prepare({ old, progress }: MigrationContext): Promise<number> {
    const owners = findTopicOwners(old)
    for await (const topic of old.dexieExport.streamTable('topics')) {
      const { id, messages } = isRecord(topic) ? topic : {}
      const listed = readList(messages)
      const owner = owners.get(id)
      const times = listed.map((message) => (isRecord(message) ? message['createdAt'] : undefined))
      this.topics.push({
        owner,
        time: latestOf([owner?.topic['createdAt'], owner?.topic['updatedAt'], ...times]),
      })
      this.found += 1 + listed.length
      await progress(0)
    }
    return this.found
  }

  async execute(context: MigrationContext): Promise<void> {
    const blocks = await BlockIndex.create(context)
    const writer = new TopicWriter(context, blocks, this.found)
    const orderKeys = orderTopics(this.topics)
    let index = 0
    for await (const topic of context.old.dexieExport.streamTable('topics')) {
      await writer.write(topic, { ...this.topics[index]!, orderKey: orderKeys[index]! })
      index += 1
    }
    blocks.drop()
  }

  validate({ database }: MigrationContext): number {
    const db = database.getDb()
    const topics = db.select({ count: count() }).from(topicTable).get()!
    const messages = db
      .select({ count: count() })
      .from(messageTable)
      .where(ne(messageTable.role, 'root'))
      .get()!
    return topics.count + messages.count
  }
}

const latestOf = (times: readonly unknown[]): number =>
  times.reduce<number>((latest, time) => Math.max(latest, readTime(time) ?? 0), 0)
