import type {
  UsageBucket,
  UsageGrouping,
  UsageGroupIdentity,
  UsageMetric,
  UsageMetrics,
  UsageStatistics,
  UsageTimelinePoint,
} from '@shared/data/usage'
import { and, between, gte, lte, type SQL, sql } from 'drizzle-orm'
import type { SQLiteColumn } from 'drizzle-orm/sqlite-core'
import { setImmediate as otherWork } from 'node:timers/promises'

import { localDay } from '../../core/localDay'
import { prepareOnce } from '../db/dataSource'
import type { Db } from '../db/DbService'
import { aiUsageRecordTable as records } from '../db/schema'

/**
 * How much was consumed, by group and by day. There can be many thousand records, so each day is summed by itself,
 * and whatever else the process has to do comes in between.
 */

interface UsageRange {
  from?: number
  to?: number
}

export interface StatisticsQuery extends UsageRange {
  groupBy?: UsageGrouping
  metric: UsageMetric
  currency?: string
  limit: number
}

export async function getAiUsageRecordStats(db: Db, query: StatisticsQuery): Promise<UsageStatistics> {
  return summarize(await readDays(db, query), query)
}

/** Day by day, by the calendar of this machine; the greatest groups by themselves, all others as one. */
export async function getAiUsageRecordTimeline(
  db: Db,
  query: StatisticsQuery,
): Promise<UsageTimelinePoint[]> {
  const { groupBy } = query
  const sums = await readDays(db, query)
  const { buckets, totals } = summarize(sums, query)
  const top = buckets.map((bucket) => groupKey(bucket, groupBy))
  return [...Map.groupBy(sums, (sum) => sum.date)].flatMap(([date, ofDay]) => {
    const groups = Map.groupBy(ofDay, (sum) => top.indexOf(groupKey(sum, groupBy)))
    const others = groups.get(-1)
    return [
      ...top.flatMap((_, index): UsageTimelinePoint | [] => {
        const ofGroup = groups.get(index)
        if (!ofGroup) return []
        return { date, ...identify(ofGroup, groupBy), ...addUp(ofGroup, totals.costCurrency) }
      }),
      ...(others ? [{ date, isOther: true as const, ...addUp(others, totals.costCurrency) }] : []),
    ]
  })
}

function summarize(
  sums: readonly DaySum[],
  { groupBy, metric, currency, limit }: StatisticsQuery,
): UsageStatistics {
  const currencies = currenciesOf(sums)
  const costCurrency = currency ?? currencies[0] ?? null
  const groups = [...Map.groupBy(sums, (sum) => groupKey(sum, groupBy)).values()]
    .map((ofGroup) => ({ ofGroup, metrics: addUp(ofGroup, costCurrency) }))
    .sort((a, b) => b.metrics[metric] - a.metrics[metric])
  const buckets = groups.slice(0, limit).map(({ ofGroup, metrics }): UsageBucket => ({
    ...(groupBy && { groupBy }),
    ...identify(ofGroup, groupBy),
    ...metrics,
  }))
  const rest = groups.slice(limit).flatMap(({ ofGroup }) => ofGroup)
  return { buckets, totals: addUp(sums, costCurrency), other: addUp(rest, costCurrency), currencies }
}

function currenciesOf(sums: readonly DaySum[]): string[] {
  const requests = new Map<string, number>()
  for (const { currency, requestCount } of sums) {
    if (currency !== null) requests.set(currency, (requests.get(currency) ?? 0) + requestCount)
  }
  return [...requests].sort(([, a], [, b]) => b - a).map(([currency]) => currency)
}

function addUp(sums: readonly DaySum[], costCurrency: string | null): UsageMetrics {
  const total = { costCurrency, totalCost: 0, ...ZERO }
  for (const sum of sums) {
    for (const name of SUMMED) total[name] += sum[name]
    if (sum.currency === costCurrency) total.totalCost += sum.cost
  }
  return total
}

// ---- groups ---------------------------------------------------------------------------------------------

type ColumnName = keyof UsageGroupIdentity

/** What tells two groups apart, and what they are called. A name that changed shows as the last by alphabet. */
const GROUPS: Record<UsageGrouping, { identity: ColumnName[]; names: ColumnName[] }> = {
  provider: { identity: ['providerId'], names: ['providerName'] },
  apiKey: {
    identity: ['providerId', 'apiKeyId', 'apiKeyAttribution', 'authMethod'],
    names: ['providerName', 'apiKeyLabel', 'apiKeyMasked'],
  },
  model: { identity: ['providerId', 'modelId'], names: ['providerName'] },
  source: { identity: ['sourceType', 'sourceId'], names: ['sourceName', 'sourceIcon'] },
}
const UNGROUPED: (typeof GROUPS)[UsageGrouping] = { identity: [], names: [] }

const groupKey = (sum: UsageGroupIdentity, groupBy: UsageGrouping | undefined): string =>
  JSON.stringify((groupBy ? GROUPS[groupBy] : UNGROUPED).identity.map((name) => sum[name]))

function identify(sums: readonly DaySum[], groupBy: UsageGrouping | undefined): UsageGroupIdentity {
  const { identity, names } = groupBy ? GROUPS[groupBy] : UNGROUPED
  const last = (name: ColumnName) =>
    sums.reduce<string | null>((found, sum) => {
      const value = sum[name] ?? null
      return value !== null && (found === null || value > found) ? value : found
    }, null)
  return Object.fromEntries([
    ...identity.map((name) => [name, sums[0]![name]]),
    ...names.map((name) => [name, last(name)]),
  ]) as UsageGroupIdentity
}

// ---- reading --------------------------------------------------------------------------------------------

/** A record's total, else the sum of what it has; nothing when it has neither. */
export const totalTokensOf = sql<number | null>`coalesce(${records.totalTokens}, case
  when ${records.inputTokens} is not null or ${records.outputTokens} is not null
  then coalesce(${records.inputTokens}, 0) + coalesce(${records.outputTokens}, 0) end)`

export const withinRange = ({ from, to }: UsageRange): SQL | undefined =>
  and(
    from === undefined ? undefined : gte(records.createdAt, from),
    to === undefined ? undefined : lte(records.createdAt, to),
  )

const sumOf = (value: SQL | SQLiteColumn, condition?: SQL) =>
  sql<number>`coalesce(sum(${condition ? sql`case when ${condition} then ${value} end` : value}), 0)`

const SUMS = {
  totalInputTokens: sumOf(records.inputTokens),
  totalOutputTokens: sumOf(records.outputTokens),
  totalTokens: sumOf(totalTokensOf),
  totalNoCacheTokens: sumOf(records.noCacheTokens),
  totalCacheReadTokens: sumOf(records.cacheReadTokens),
  totalCacheWriteTokens: sumOf(records.cacheWriteTokens),
  recordCount: sql<number>`count(*)`,
  requestCount: sumOf(records.requestCount),
  estimatedRequestCount: sumOf(records.requestCount, sql`${records.recordKind} = 'legacy-aggregate'`),
  unpricedRequestCount: sumOf(records.requestCount, sql`${records.cost} is null`),
}
type Summed = keyof typeof SUMS
const SUMMED = Object.keys(SUMS) as Summed[]
const ZERO = Object.fromEntries(SUMMED.map((name) => [name, 0])) as Record<Summed, number>

/** One group on one day, as far as it was priced in one currency. */
interface DaySum extends Record<Summed, number>, UsageGroupIdentity {
  date: string
  currency: string | null
  cost: number
}

const queries = prepareOnce((db) => {
  const day = ({ identity, names }: (typeof GROUPS)[UsageGrouping]) =>
    db
      .select({
        ...Object.fromEntries(identity.map((name) => [name, records[name]])),
        ...Object.fromEntries(names.map((name) => [name, sql`max(${records[name]})`])),
        currency: records.costCurrency,
        cost: sumOf(records.cost),
        ...SUMS,
      })
      .from(records)
      .where(between(records.createdAt, sql.placeholder('from'), sql.placeholder('to')))
      .groupBy(...identity.map((name) => records[name]), records.costCurrency)
      .prepare()
  return {
    next: db
      .select({ createdAt: sql<number | null>`min(${records.createdAt})` })
      .from(records)
      .where(gte(records.createdAt, sql.placeholder('from')))
      .prepare(),
    all: day(UNGROUPED),
    provider: day(GROUPS.provider),
    apiKey: day(GROUPS.apiKey),
    model: day(GROUPS.model),
    source: day(GROUPS.source),
  }
})

const FRAME_MS = 8

/** Sums of whole days by grouping and first moment. Records never change, so only new ones make them wrong. */
const keptDays = new WeakMap<Db, Map<string, Omit<DaySum, 'date'>[]>>()

/** After records were added: their days are summed anew. */
export function forgetDays(db: Db, times: Iterable<number>): void {
  const kept = keptDays.get(db)
  if (!kept) return
  for (const start of new Set(Array.from(times, (time) => dayOf(time).start))) {
    for (const grouping of ['all', ...Object.keys(GROUPS)]) kept.delete(`${grouping}:${start}`)
  }
}

async function readDays(
  db: Db,
  { from = 0, to = Number.MAX_SAFE_INTEGER, groupBy }: Pick<StatisticsQuery, 'from' | 'to' | 'groupBy'>,
): Promise<DaySum[]> {
  const { next, ...days } = queries(db)
  const grouping = groupBy ?? 'all'
  const day = days[grouping]
  const kept = keptDays.get(db) ?? new Map<string, Omit<DaySum, 'date'>[]>()
  keptDays.set(db, kept)
  const sums: DaySum[] = []
  let started = performance.now()
  let at = next.get({ from })?.createdAt
  while (typeof at === 'number' && at <= to) {
    const { date, start, end } = dayOf(at)
    const key = `${grouping}:${start}`
    const isWhole = from <= start && end <= to
    const found =
      (isWhole && kept.get(key)) ||
      (day.all({ from: at, to: Math.min(end, to) }) as unknown as Omit<DaySum, 'date'>[])
    if (isWhole) kept.set(key, found)
    sums.push(...found.map((sum) => ({ ...sum, date })))
    at = next.get({ from: end + 1 })?.createdAt
    if (performance.now() - started > FRAME_MS) {
      await otherWork()
      started = performance.now()
    }
  }
  return sums
}

function dayOf(time: number): { date: string; start: number; end: number } {
  const day = new Date(time)
  const start = new Date(day.getFullYear(), day.getMonth(), day.getDate()).getTime()
  const end = new Date(day.getFullYear(), day.getMonth(), day.getDate() + 1).getTime() - 1
  return { date: localDay(day), start, end }
}
