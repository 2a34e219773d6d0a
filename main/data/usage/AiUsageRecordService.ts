import type { DataChangeEffect } from '@shared/data/api'
import type { CursorPage } from '@shared/data/api/define'
import type {
  AiUsageMessageRef,
  AiUsageRecord,
  LegacyUsage,
  MessageUsageProjection,
  UsageInvocation,
  UsageStatistics,
  UsageTimelinePoint,
} from '@shared/data/usage'
import { eq, getTableColumns, type SQL, sql } from 'drizzle-orm'
import { isDeepStrictEqual } from 'node:util'
import { v7 } from 'uuid'

import { serializeError } from '@shared/ai/serializedError'

import { loggerService } from '../../core/logger'
import { notifyDataApiDataChange } from '../api/dataChange'
import { applicationDatabase, type DataSource, prepareOnce } from '../db/dataSource'
import type { Tx } from '../db/DbService'
import { aiUsageRecordTable as records } from '../db/schema'
import { messageService } from '../message/MessageService'
import { registerDataService } from '../registry'
import { messageReadModelEffects, readProjection, rebuildMessageUsageProjectionTx } from './messageUsage'
import { listUsageRecords, type UsageListQuery } from './usageList'
import { invocationToRow, legacyToRow, type NewUsageRow, type UsageRow } from './usageRows'
import {
  forgetDays,
  getAiUsageRecordStats,
  getAiUsageRecordTimeline,
  type StatisticsQuery,
} from './usageStatistics'

const logger = loggerService.withContext('DataApi:AiUsageRecordService')

/**
 * Every call of a model leaves one record, which is never changed. A message shows the sum of the records that
 * point to it in its `stats`; only `messageUsage.ts` writes that part of them.
 */
export class AiUsageRecordService {
  constructor(private readonly database: DataSource = applicationDatabase) {}

  // ---- recording --------------------------------------------------------------------------------------

  recordInvocation(invocation: UsageInvocation): void {
    this.recordInvocations([invocation])
  }

  /** Never fails: an answer must not be lost because its tokens can't be counted. */
  recordInvocations(invocations: readonly UsageInvocation[]): void {
    const rows = invocations.flatMap((invocation) => {
      try {
        return invocationToRow(invocation)
      } catch (error) {
        // One bad count costs its own record and not those that came with it.
        logger.error(
          'recordInvocations failed',
          { requestIds: [invocation.requestId] },
          serializeError(error),
        )
        return []
      }
    })
    if (rows.length === 0) return
    try {
      const { count, messages } = this.database.withWriteTx((tx) => insertRowsTx(tx, rows, { warn: true }))
      if (count === 0) return
      this.forgetDaysOf(rows)
      const shown = messageReadModelEffects(this.database.getDb(), messages)
      notifyDataApiDataChange([...RECORDS_CHANGED, ...shown])
    } catch (error) {
      logger.error(
        'recordInvocations failed',
        { requestIds: rows.map((row) => row.requestId) },
        serializeError(error),
      )
    }
  }

  /** For data from before there were records; answers how many are new. */
  recordLegacyAggregatesTx(tx: Tx, inputs: readonly LegacyUsage[]): number {
    const rows = inputs.map(legacyToRow)
    const { count } = insertRowsTx(tx, rows, { warn: false })
    this.forgetDaysOf(rows)
    return count
  }

  private forgetDaysOf(rows: readonly NewUsageRow[]): void {
    forgetDays(
      this.database.getDb(),
      rows.map(({ createdAt }) => createdAt),
    )
  }

  // ---- messages ---------------------------------------------------------------------------------------

  getMessageUsageProjection(ref: AiUsageMessageRef): MessageUsageProjection {
    return readProjection(this.database.getDb(), ref)
  }

  /** After somebody has written the message; never fails. */
  refreshMessageProjection(ref: AiUsageMessageRef): void {
    try {
      const isChanged = this.database.withWriteTx((tx) => rebuildMessageUsageProjectionTx(tx, ref))
      if (isChanged) notifyDataApiDataChange(messageReadModelEffects(this.database.getDb(), [ref]))
    } catch (error) {
      logger.error('refreshMessageProjection failed', ref, serializeError(error))
    }
  }

  // ---- reading ----------------------------------------------------------------------------------------

  list(query: UsageListQuery): Promise<CursorPage<AiUsageRecord>> {
    return listUsageRecords(this.database.getDb(), query)
  }

  stats(query: StatisticsQuery): Promise<UsageStatistics> {
    return getAiUsageRecordStats(this.database.getDb(), query)
  }

  timeline(query: StatisticsQuery): Promise<UsageTimelinePoint[]> {
    return getAiUsageRecordTimeline(this.database.getDb(), query)
  }
}

export const aiUsageRecordService = new AiUsageRecordService()
registerDataService('AiUsageRecordService', aiUsageRecordService)
// Both live as long as the program.
messageService.onDidFinalize((id) => aiUsageRecordService.refreshMessageProjection({ kind: 'chat', id }))

const RECORDS_CHANGED: DataChangeEffect[] = [
  { endpoint: '/ai-usage-records', kind: 'membership' },
  { endpoint: '/ai-usage-records/stats' },
  { endpoint: '/ai-usage-records/timeline' },
]

const queries = prepareOnce((db) => ({
  insert: db
    .insert(records)
    .values(
      Object.fromEntries(
        Object.keys(getTableColumns(records)).map((field) => [field, sql`${sql.placeholder(field)}`]),
      ) as Record<keyof UsageRow, SQL>,
    )
    .onConflictDoNothing()
    .prepare(),
  byRequestId: db
    .select()
    .from(records)
    .where(eq(records.requestId, sql.placeholder('requestId')))
    .prepare(),
}))

/** The first record of a request id stays. Every message that a row names is brought up to date. */
function insertRowsTx(
  tx: Tx,
  rows: readonly NewUsageRow[],
  { warn }: { warn: boolean },
): { count: number; messages: AiUsageMessageRef[] } {
  const messages = new Map<string, AiUsageMessageRef>()
  let inserted = 0
  for (const row of rows) {
    const { requestId, messageKind: kind, messageId: id } = row
    if (kind && id) messages.set(`${kind}:${id}`, { kind, id })
    const { changes } = queries(tx).insert.run({
      ...row,
      id: v7(),
      costBreakdown: row.costBreakdown && JSON.stringify(row.costBreakdown),
      pricingSnapshot: row.pricingSnapshot && JSON.stringify(row.pricingSnapshot),
    })
    inserted += changes
    if (changes > 0 || !warn) continue
    const { id: _, ...stored } = queries(tx).byRequestId.get({ requestId })!
    if (!isDeepStrictEqual(stored, row)) {
      logger.warn('duplicate requestId has a different immutable payload', { requestId })
    }
  }
  for (const ref of messages.values()) rebuildMessageUsageProjectionTx(tx, ref)
  return { count: inserted, messages: [...messages.values()] }
}
