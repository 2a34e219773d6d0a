import type { TopicMessageHit } from '@shared/data/search'
import { toContentRole } from '@shared/data/message'
import { and, desc, eq, isNull, ne } from 'drizzle-orm'

import { timestampToISO } from '../db/rows'
import { messageTable, topicTable } from '../db/schema'
import { isListed } from '../topic/TopicService'
import type { MessageSource, SearchedMessage } from './searchWithCursor'

interface Row extends SearchedMessage {
  role: typeof messageTable.$inferSelect.role
  topic: typeof topicTable.$inferSelect
}

/** The messages of conversations, or of a single one. */
export const topicMessages = (topicId?: string): MessageSource<Row, TopicMessageHit> => ({
  table: messageTable,
  scope: topicId === undefined ? undefined : eq(messageTable.topicId, topicId),
  prepare: (db, condition) =>
    db
      .select({
        id: messageTable.id,
        role: messageTable.role,
        createdAt: messageTable.createdAt,
        searchableText: messageTable.searchableText,
        topic: topicTable,
      })
      .from(messageTable)
      .innerJoin(topicTable, eq(topicTable.id, messageTable.topicId))
      .where(and(condition, isNull(messageTable.deletedAt), ne(messageTable.searchableText, ''), isListed))
      .orderBy(desc(messageTable.createdAt), desc(messageTable.id))
      .prepare(),
  toHit: ({ id, role, createdAt, topic }, snippet) => ({
    sourceType: 'topic',
    messageId: id,
    topicId: topic.id,
    topicName: topic.name,
    ...(topic.assistantId !== null && { topicAssistantId: topic.assistantId }),
    topicCreatedAt: timestampToISO(topic.createdAt),
    topicUpdatedAt: timestampToISO(topic.updatedAt),
    role: toContentRole(role),
    snippet,
    createdAt: timestampToISO(createdAt),
  }),
})
