import { DataApiErrorFactory } from '@shared/data/api/errors'
import type { Topic } from '@shared/data/topic'
import { eq } from 'drizzle-orm'

import { loggerService } from '../../core/logger'
import { notifyDataApiDataChange } from '../api/dataChange'
import { assertActiveAssistantTx } from '../assistant/assistantRows'
import { applicationDatabase, type DataSource } from '../db/dataSource'
import type { DbOrTx, Tx } from '../db/DbService'
import { appStateTable } from '../db/schema'
import { registerDataService } from '../registry'
import { TEMPORARY_TOPICS_KEY, topicService } from './TopicService'

const logger = loggerService.withContext('DataApi:TemporaryTopicService')

/**
 * Topics that exist only while a view holds them: a new conversation that nobody has written in yet. They are
 * ordinary topics, so that everything works on them, but their ids are remembered and no list shows them.
 */
export class TemporaryTopicService {
  constructor(private readonly database: DataSource = applicationDatabase) {}

  create(assistantId: string | null = null): Topic {
    return this.database.withWriteTx((tx) => {
      if (assistantId) assertActiveAssistantTx(tx, assistantId)
      const topic = topicService.createTx(tx, { assistantId })
      writeIds(tx, [...readIds(tx), topic.id])
      return topic
    })
  }

  /** It becomes an ordinary topic, the first of the list. For one that already is, nothing changes. */
  persist(id: string): void {
    const wasTemporary = this.database.withWriteTx((tx) => {
      topicService.getByIdTx(tx, id)
      if (!forget(tx, id)) return false
      topicService.reorderTx(tx, id, { position: 'first' })
      return true
    })
    if (wasTemporary) notifyDataApiDataChange([{ endpoint: '/topics', kind: 'membership', entityIds: [id] }])
  }

  discard(id: string): void {
    const deletedIds = this.database.withWriteTx((tx) => {
      topicService.getByIdTx(tx, id)
      if (!forget(tx, id)) {
        throw DataApiErrorFactory.invalidOperation(
          'discard temporary topic',
          'the topic has become an ordinary one',
        )
      }
      return topicService.deleteManyByIdsTx(tx, [id])
    })
    topicService.afterDeletion(deletedIds)
  }

  /** At start: the views that held these topics are gone. */
  discardAll(): void {
    const deletedIds = this.database.withWriteTx((tx) => {
      const ids = readIds(tx)
      if (ids.length > 0) writeIds(tx, [])
      return topicService.deleteManyByIdsTx(tx, ids)
    })
    if (deletedIds.length > 0) logger.info('Discarded temporary topics', { count: deletedIds.length })
  }
}

export const temporaryTopicService = new TemporaryTopicService()
registerDataService('TemporaryTopicService', temporaryTopicService)

function readIds(tx: DbOrTx): string[] {
  const row = tx.select().from(appStateTable).where(eq(appStateTable.key, TEMPORARY_TOPICS_KEY)).get()
  return (row?.value as { ids: string[] } | undefined)?.ids ?? []
}

function writeIds(tx: Tx, ids: string[]): void {
  tx.insert(appStateTable)
    .values({
      key: TEMPORARY_TOPICS_KEY,
      value: { ids },
      description: 'Topics that a view holds and no list shows',
    })
    .onConflictDoUpdate({ target: appStateTable.key, set: { value: { ids }, updatedAt: Date.now() } })
    .run()
}

/** False when the topic was not a temporary one. */
function forget(tx: Tx, id: string): boolean {
  const ids = readIds(tx)
  if (!ids.includes(id)) return false
  writeIds(
    tx,
    ids.filter((other) => other !== id),
  )
  return true
}
