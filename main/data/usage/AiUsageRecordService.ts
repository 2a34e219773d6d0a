import type { CursorPage, QueryOf } from '@shared/data/api/define'
import type { DataChangeEffect } from '@shared/data/api'
import type { usageApi } from '@shared/data/api/usage'
import {
  type AiUsageMessageRef,
  type AiUsageRecord,
  completeProviderBreakdown,
  computedCost,
  getGenerationMs,
  type LegacyUsage,
  mergeMessageUsageProjection,
  type MessageUsageProjection,
  type UsageCounts,
  type UsageInvocation,
  type UsageStatistics,
  type UsageTimelinePoint,
} from '@shared/data/usage'
import { presentOrNone, withoutAbsent } from '@shared/utils/withoutAbsent'
import { and, asc, desc, eq, getTableColumns, gt, gte, isNull, lt, or, type SQL, sql } from 'drizzle-orm'
import { isDeepStrictEqual } from 'node:util'
import { v7 } from 'uuid'
import { z } from 'zod'

import { serializeError } from '@shared/ai/serializedError'

import { loggerService } from '../../core/logger'
import { shareThread } from '../../core/shareThread'
import { notifyDataApiDataChange } from '../api/dataChange'
import { applicationDatabase, type DataSource, isOneOf, prepareOnce } from '../db/dataSource'
import type { Db, DbOrTx, Tx } from '../db/DbService'
import { cutPage, encodeCursor, keysetOrdering, parseCursor, parseNumberKey } from '../db/keysetCursor'
import { timestampToISO } from '../db/rows'
import { agentSessionMessageTable, aiUsageRecordTable as records, messageTable } from '../db/schema'
import { messageService } from '../message/MessageService'
import { registerDataService } from '../registry'
import {
  forgetDays,
  getAiUsageRecordStats,
  getAiUsageRecordTimeline,
  type StatisticsQuery,
  totalTokensOf,
  withinRange,
} from './usageStatistics'

const logger = loggerService.withContext('DataApi:AiUsageRecordService')
const cursorLogger = loggerService.withContext('DataApi:AiUsageRecordCursor')

type Row = typeof records.$inferSelect
type NewRow = Omit<Row, 'id'>

const DEFAULT_PAGE_SIZE = 50
const MAX_PAGE_SIZE = 200

/**
 * Every call of a model leaves one record, which is never changed. A message shows the sum of the records that
 * point to it in its `stats`; that part of them is written here alone.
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

  private forgetDaysOf(rows: readonly NewRow[]): void {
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

  async list(query: ListQuery): Promise<CursorPage<AiUsageRecord>> {
    const { sortBy = 'createdAt', sortOrder = 'desc', cursor, messageKind, messageId } = query
    const limit = Math.min(query.limit ?? DEFAULT_PAGE_SIZE, MAX_PAGE_SIZE)
    const db = this.database.getDb()
    const sort =
      sortBy === 'createdAt' ? sortByTime(sortOrder, cursor) : sortByMetric(sortBy, sortOrder, cursor)
    const isAsked = and(
      withinRange(query),
      messageKind && eq(records.messageKind, messageKind),
      messageId === undefined ? undefined : eq(records.messageId, messageId),
      sort.after,
    )
    const isOrdered = sortBy === 'createdAt' || messageId !== undefined
    const rows = db
      .select({ record: records, key: sort.key })
      .from(records)
      .where(isOrdered ? isAsked : isOneOf(records.id, await findFirst(db, sort, isAsked, limit + 1)))
      .orderBy(...sort.orderBy)
      .limit(limit + 1)
      .all()
    const { page, last } = cutPage(rows, limit)
    return {
      items: page.map(({ record }) => rowToRecord(record)),
      ...(last && { nextCursor: sort.cursorOf(last.key, last.record) }),
    }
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

type ListQuery = Partial<NonNullable<QueryOf<(typeof usageApi)['/ai-usage-records']['GET']>>>

// ---- rows -----------------------------------------------------------------------------------------------

const CountSchema = z.int().nonnegative()

function count(value: number | null | undefined, field: string): number | null {
  if (value === undefined || value === null) return null
  if (!CountSchema.safeParse(value).success) throw new RangeError(`${field} is not a valid count: ${value}`)
  return value
}

const countTokens = (usage: UsageCounts = {}) => ({
  inputTokens: count(usage.inputTokens, 'inputTokens'),
  outputTokens: count(usage.outputTokens, 'outputTokens'),
  totalTokens: count(usage.totalTokens, 'totalTokens'),
  reasoningTokens: count(usage.reasoningTokens, 'reasoningTokens'),
  noCacheTokens: count(usage.noCacheTokens, 'noCacheTokens'),
  cacheReadTokens: count(usage.cacheReadTokens, 'cacheReadTokens'),
  cacheWriteTokens: count(usage.cacheWriteTokens, 'cacheWriteTokens'),
})

const sourceColumns = (source: LegacyUsage['source']) => ({
  sourceType: source?.type ?? null,
  sourceId: source?.id ?? null,
  sourceName: source?.name ?? null,
  sourceIcon: source?.icon ?? null,
})

function invocationToRow(invocation: UsageInvocation): NewRow {
  const { requestId, context, modality, usage, imageCount, metrics = {}, completedAt } = invocation
  const { credentialReceipt: receipt } = context
  const key = receipt.attribution === 'explicit' || receipt.attribution === 'matched' ? receipt : undefined
  return {
    requestId,
    recordKind: 'invocation',
    requestCount: 1,
    messageKind: context.messageRef?.kind ?? null,
    messageId: context.messageRef?.id ?? null,
    providerId: context.providerId,
    providerName: context.providerName,
    modelId: context.modelId,
    modelName: context.modelName,
    ...sourceColumns(context.source),
    modality,
    apiKeyId: key?.id ?? null,
    apiKeyLabel: key?.label ?? null,
    apiKeyMasked: key?.masked ?? null,
    apiKeyAttribution: receipt.attribution,
    authMethod: receipt.attribution === 'auth' ? receipt.method : null,
    ...countTokens(usage),
    imageCount: modality === 'image' ? count(imageCount ?? 0, 'imageCount') : null,
    ...costOf(invocation),
    pricingSnapshot: context.pricingSnapshot,
    timeFirstTokenMs: count(metrics.timeFirstTokenMs, 'timeFirstTokenMs'),
    timeCompletionMs: count(metrics.timeCompletionMs, 'timeCompletionMs'),
    timeThinkingMs: count(metrics.timeThinkingMs, 'timeThinkingMs'),
    createdAt: count(completedAt, 'completedAt')!,
  }
}

type Cost = Pick<Row, 'cost' | 'costCurrency' | 'costSource' | 'costBreakdown'>
const UNPRICED: Cost = { cost: null, costCurrency: null, costSource: null, costBreakdown: null }

/** What the service says, where it can be trusted; else what the prices of that moment give. */
function costOf({ context, modality, usage, imageCount, providerCost }: UsageInvocation): Cost {
  const { pricingSnapshot, trustProviderReportedCost } = context
  if (trustProviderReportedCost && providerCost && isAmount(providerCost.amount)) {
    const { amount, currency, breakdown } = providerCost
    return {
      cost: amount,
      costCurrency: currency ?? null,
      costSource: 'provider',
      costBreakdown: completeProviderBreakdown(amount, breakdown),
    }
  }
  const { noCacheTokens, cacheReadTokens, cacheWriteTokens } = usage ?? {}
  const details = { noCacheTokens, cacheReadTokens, cacheWriteTokens }
  const computed = computedCost(
    { modality, usage: usage && { ...usage, inputTokenDetails: details }, imageCount },
    pricingSnapshot,
  )
  if (!computed) return UNPRICED
  return {
    cost: computed.amount,
    costCurrency: pricingSnapshot!.currency,
    costSource: 'computed',
    costBreakdown: computed.breakdown,
  }
}

const isAmount = (value: number) => Number.isFinite(value) && value >= 0

function legacyToRow(input: LegacyUsage): NewRow {
  const { messageRef, modality = 'language', cost } = input
  if (cost && !isAmount(cost.amount)) throw new RangeError(`cost.amount is not valid: ${cost.amount}`)
  if (cost?.breakdown && !Object.values(cost.breakdown).every(isAmount)) {
    throw new RangeError('cost.breakdown holds an invalid amount')
  }
  return {
    requestId: input.requestId,
    recordKind: 'legacy-aggregate',
    requestCount: count(input.requestCount, 'requestCount')!,
    messageKind: messageRef.kind,
    messageId: messageRef.id,
    providerId: input.providerId ?? null,
    providerName: input.providerName ?? null,
    modelId: input.modelId ?? null,
    modelName: input.modelName ?? null,
    ...sourceColumns(input.source),
    modality,
    apiKeyId: null,
    apiKeyLabel: null,
    apiKeyMasked: null,
    apiKeyAttribution: 'unknown',
    authMethod: null,
    ...countTokens(input.usage),
    imageCount: modality === 'image' ? 0 : null,
    ...(cost
      ? {
          cost: cost.amount,
          costCurrency: cost.currency,
          costSource: cost.source,
          costBreakdown: cost.breakdown ?? null,
        }
      : UNPRICED),
    pricingSnapshot: cost?.pricingSnapshot ?? null,
    timeFirstTokenMs: null,
    timeCompletionMs: null,
    timeThinkingMs: null,
    createdAt: count(input.createdAt, 'createdAt')!,
  }
}

const rowToRecord = ({ createdAt, ...row }: Row): AiUsageRecord => ({
  ...row,
  createdAt: timestampToISO(createdAt),
})

const queries = prepareOnce((db) => ({
  insert: db
    .insert(records)
    .values(
      Object.fromEntries(
        Object.keys(getTableColumns(records)).map((field) => [field, sql`${sql.placeholder(field)}`]),
      ) as Record<keyof Row, SQL>,
    )
    .onConflictDoNothing()
    .prepare(),
  byRequestId: db
    .select()
    .from(records)
    .where(eq(records.requestId, sql.placeholder('requestId')))
    .prepare(),
  ofMessage: db
    .select()
    .from(records)
    .where(
      and(eq(records.messageKind, sql.placeholder('kind')), eq(records.messageId, sql.placeholder('id'))),
    )
    .prepare(),
  topicOf: db
    .select({ topicId: messageTable.topicId })
    .from(messageTable)
    .where(eq(messageTable.id, sql.placeholder('id')))
    .prepare(),
  sessionOf: db
    .select({ sessionId: agentSessionMessageTable.sessionId })
    .from(agentSessionMessageTable)
    .where(eq(agentSessionMessageTable.id, sql.placeholder('id')))
    .prepare(),
}))

/** The first record of a request id stays. Every message that a row names is brought up to date. */
function insertRowsTx(
  tx: Tx,
  rows: readonly NewRow[],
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

// ---- what messages show ---------------------------------------------------------------------------------

function rebuildMessageUsageProjectionTx(tx: Tx, { kind, id }: AiUsageMessageRef): boolean {
  const table = kind === 'chat' ? messageTable : agentSessionMessageTable
  const message = tx.select({ stats: table.stats }).from(table).where(eq(table.id, id)).get()
  if (!message) return false
  const stats = mergeMessageUsageProjection(message.stats, readProjection(tx, { kind, id }))
  if (isDeepStrictEqual(stats, message.stats ?? {})) return false
  tx.update(table).set({ stats }).where(eq(table.id, id)).run()
  return true
}

function readProjection(db: DbOrTx, { kind, id }: AiUsageMessageRef): MessageUsageProjection {
  const rows = queries(db).ofMessage.all({ kind, id })
  if (rows.length === 0) return {}

  const sum = (valueOf: (row: Row) => number | null | undefined): number | undefined => {
    const known = rows.flatMap((row) => valueOf(row) ?? [])
    return known.length > 0 ? known.reduce((total, value) => total + value, 0) : undefined
  }
  const requests = (test: (row: Row) => boolean) => sum((row) => (test(row) ? row.requestCount : 0))
  const measured = rows.filter(
    (row) => row.modality === 'language' && row.outputTokens && getGenerationMs(row),
  )

  return withoutAbsent({
    inputTokens: sum((row) => row.inputTokens),
    outputTokens: sum((row) => row.outputTokens),
    totalTokens: sum(({ totalTokens, inputTokens, outputTokens }) => {
      if (totalTokens !== null || (inputTokens === null && outputTokens === null)) return totalTokens
      return (inputTokens ?? 0) + (outputTokens ?? 0)
    }),
    inputTokenDetails: presentOrNone({
      noCacheTokens: sum((row) => row.noCacheTokens),
      cacheReadTokens: sum((row) => row.cacheReadTokens),
      cacheWriteTokens: sum((row) => row.cacheWriteTokens),
    }),
    outputTokenDetails: presentOrNone({ reasoningTokens: sum((row) => row.reasoningTokens) }),
    requestCount: requests(() => true),
    estimatedRequestCount: requests((row) => row.recordKind === 'legacy-aggregate'),
    unpricedRequestCount: requests((row) => row.cost === null),
    costs: sumCosts(rows),
    providerPerformance:
      measured.length > 0
        ? {
            measuredOutputTokens: measured.reduce((total, row) => total + row.outputTokens!, 0),
            generationDurationMs: measured.reduce((total, row) => total + getGenerationMs(row)!, 0),
          }
        : undefined,
  })
}

function sumCosts(rows: readonly Row[]): MessageUsageProjection['costs'] {
  const costs = new Map<string, NonNullable<MessageUsageProjection['costs']>[number]>()
  for (const { cost, costCurrency: currency, costSource, requestCount } of rows) {
    if (cost === null || currency === null) continue
    const entry = costs.get(currency) ?? {
      currency,
      amount: 0,
      providerReportedRequestCount: 0,
      computedRequestCount: 0,
    }
    entry.amount += cost
    if (costSource === 'provider') entry.providerReportedRequestCount += requestCount
    else entry.computedRequestCount += requestCount
    costs.set(currency, entry)
  }
  return costs.size > 0 ? [...costs.values()] : undefined
}

const RECORDS_CHANGED: DataChangeEffect[] = [
  { endpoint: '/ai-usage-records', kind: 'membership' },
  { endpoint: '/ai-usage-records/stats' },
  { endpoint: '/ai-usage-records/timeline' },
]

/** Where the messages are shown; one that is gone is shown nowhere. */
function messageReadModelEffects(db: DbOrTx, refs: readonly AiUsageMessageRef[]): DataChangeEffect[] {
  return refs.flatMap(({ kind, id }): DataChangeEffect[] => {
    const entityIds = [id]
    if (kind === 'chat') {
      const params = queries(db).topicOf.get({ id })
      if (!params) return []
      return [
        { endpoint: '/topics/:topicId/messages', params, kind: 'projection', entityIds },
        { endpoint: '/messages/:id', entityIds },
      ]
    }
    const params = queries(db).sessionOf.get({ id })
    if (!params) return []
    return [
      { endpoint: '/agent-sessions/:sessionId/messages', params, kind: 'projection', entityIds },
      { endpoint: '/agent-sessions/:sessionId/messages/:messageId', params, entityIds },
    ]
  })
}

// ---- order and cursors of the list ----------------------------------------------------------------------

type SortOrder = 'asc' | 'desc'
interface Sort {
  key: SQL<number | null>
  after: SQL | undefined
  orderBy: SQL[]
  cursorOf(key: number | null, row: Row): string
}

function sortByTime(order: SortOrder, cursor: string | undefined): Sort {
  const { where, orderBy } = keysetOrdering<number>(records.createdAt, records.id, {
    major: order,
    tie: 'asc',
  })
  const place = parseCursor(cursor, parseNumberKey)
  return {
    key: sql`${records.createdAt}`,
    after: place ? where(place) : undefined,
    orderBy,
    cursorOf: (_, row) => encodeCursor(row.createdAt, row.id),
  }
}

const RECORDS_AT_ONCE = 4_000

/**
 * No index knows the order of these values, and there can be many thousand records: the first of each stretch of time
 * are looked for by themselves, and others have their turn in between.
 */
async function findFirst(db: Db, sort: Sort, isAsked: SQL | undefined, count: number): Promise<string[]> {
  const found: string[] = []
  for (let begin = 0; ; await shareThread()) {
    const next = db
      .select({ createdAt: records.createdAt })
      .from(records)
      .where(gte(records.createdAt, begin))
      .orderBy(asc(records.createdAt))
      .limit(1)
      .offset(RECORDS_AT_ONCE)
      .get()
    // Where so many were made at the same moment, they are looked at together.
    const end = next && Math.max(next.createdAt, begin + 1)
    const isNear = and(
      gte(records.createdAt, begin),
      end === undefined ? undefined : lt(records.createdAt, end),
    )
    const rows = db
      .select({ id: records.id })
      .from(records)
      .where(and(isNear, isAsked))
      .orderBy(...sort.orderBy)
      .limit(count)
      .all()
    found.push(...rows.map(({ id }) => id))
    if (end === undefined) return found
    begin = end
  }
}

const generationMs = sql`case
  when ${records.timeFirstTokenMs} < ${records.timeCompletionMs}
  then ${records.timeCompletionMs} - ${records.timeFirstTokenMs}
  else ${records.timeCompletionMs} end`

const METRICS = {
  totalTokens: totalTokensOf,
  cost: sql<number | null>`${records.cost}`,
  timeFirstTokenMs: sql<number | null>`${records.timeFirstTokenMs}`,
  tokensPerSecond: sql<number | null>`case
    when ${records.outputTokens} > 0 and ${records.timeCompletionMs} > 0
    then ${records.outputTokens} * 1000.0 / (${generationMs}) end`,
}

const MetricCursorSchema = z.tuple([z.number().nullable(), z.number(), z.string().min(1)])

/** Records without a value come last in both directions; among equals the newest is first. */
function sortByMetric(metric: keyof typeof METRICS, order: SortOrder, cursor: string | undefined): Sort {
  const key = METRICS[metric]
  const place = cursor === undefined ? undefined : parseMetricCursor(cursor)
  return {
    key,
    after: place && afterPlace(key, order, place),
    orderBy: [
      sql`${key} is null`,
      order === 'asc' ? asc(key) : desc(key),
      desc(records.createdAt),
      asc(records.id),
    ],
    cursorOf: (value, row) => encodeURIComponent(JSON.stringify([value, row.createdAt, row.id])),
  }
}

function afterPlace(
  key: SQL<number | null>,
  order: SortOrder,
  [value, createdAt, id]: z.infer<typeof MetricCursorSchema>,
): SQL | undefined {
  const later = or(
    lt(records.createdAt, createdAt),
    and(eq(records.createdAt, createdAt), gt(records.id, id)),
  )
  if (value === null) return and(isNull(key), later)
  return or(isNull(key), order === 'asc' ? gt(key, value) : lt(key, value), and(eq(key, value), later))
}

function parseMetricCursor(cursor: string): z.infer<typeof MetricCursorSchema> | undefined {
  try {
    return MetricCursorSchema.parse(JSON.parse(decodeURIComponent(cursor)))
  } catch {
    // Someone else's text, so the list begins anew.
    cursorLogger.warn('decodeCursor: cursor unparseable, falling back to first page', {
      cursor,
      context: 'ai-usage-record',
    })
    return undefined
  }
}
