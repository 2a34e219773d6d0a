import type { UsageBucket, UsageMetric, UsageMetrics, UsageTimelinePoint } from '@shared/data/usage'

import {
  addDays,
  eachDay,
  endOfLocalDay,
  endOfLocalWeek,
  parseDateKey,
  type Rollup,
  startOfLocalDay,
  startOfLocalWeek,
  type TimeRange,
  toDateKey,
  toPeriodKey,
} from './days'

export type Bucket = Partial<UsageBucket> & Partial<Pick<UsageTimelinePoint, 'date' | 'isOther'>>

// ---- one bucket -----------------------------------------------------------------------------------------

/** Tells groups apart. */
export function getBucketKey(bucket: Bucket): string {
  if (bucket.isOther) return 'other'
  const { providerId, sourceType, sourceId, apiKeyId, apiKeyAttribution, authMethod, modelId } = bucket
  const apiKey = [apiKeyId, apiKeyAttribution, authMethod].join(':')
  return [providerId, sourceType, sourceId, apiKey, modelId].join('-')
}

const getMetricValue = (
  values: Pick<UsageMetrics, 'totalTokens' | 'totalCost' | 'requestCount'>,
  metric: UsageMetric,
): number => values[metric]

/** Money in another currency is none in this one. */
export const getScopedCost = (bucket: Bucket, currency: string | null): number =>
  bucket.costCurrency === currency ? (bucket.totalCost ?? 0) : 0

export function getCacheUsageMetrics(buckets: readonly Bucket[]) {
  const sum = (name: 'totalNoCacheTokens' | 'totalCacheReadTokens' | 'totalCacheWriteTokens') =>
    buckets.reduce((total, bucket) => total + (bucket[name] ?? 0), 0)
  const noCacheTokens = sum('totalNoCacheTokens')
  const cacheReadTokens = sum('totalCacheReadTokens')
  const cacheWriteTokens = sum('totalCacheWriteTokens')
  const observableTokens = noCacheTokens + cacheReadTokens + cacheWriteTokens
  return {
    noCacheTokens,
    cacheReadTokens,
    cacheWriteTokens,
    observableTokens,
    hitRate: observableTokens > 0 ? cacheReadTokens / observableTokens : undefined,
  }
}

// ---- charts ---------------------------------------------------------------------------------------------

interface TimelineValue {
  date: string
  value: number
}

/** A value a day, also for days without usage. */
export function getTimelinePoints(
  buckets: readonly Bucket[],
  range: TimeRange,
  getValue: (bucket: Bucket) => number,
): TimelineValue[] {
  const [first, last] = [buckets[0]?.date, buckets.at(-1)?.date]
  const from = range.from ?? (first && parseDateKey(first).getTime())
  const to = range.to ?? (last && endOfLocalDay(parseDateKey(last)).getTime())
  if (typeof from !== 'number' || typeof to !== 'number') return []
  const values = new Map(buckets.map((bucket) => [bucket.date, getValue(bucket)]))
  return Array.from(eachDay(new Date(from), new Date(to)), (day) => {
    const date = toDateKey(day)
    return { date, value: values.get(date) ?? 0 }
  })
}

export interface ChartSeries {
  key: string
  /** Absent on the series of all others. */
  identity?: Bucket
  values: number[]
  total: number
}

interface ChartOptions {
  rollup: Rollup
  firstDayOfWeek: number
  currency: string | null
  metric: UsageMetric
  topCount: number
}

/** The greatest groups by themselves and all others as one, period by period. */
export function buildChartSeries(
  buckets: readonly Bucket[],
  periodKeys: readonly string[],
  { rollup, firstDayOfWeek, currency, metric, topCount }: ChartOptions,
): ChartSeries[] {
  const positions = new Map(periodKeys.map((key, index) => [key, index]))
  const series = new Map<string, ChartSeries>()
  const create = (key: string, identity?: Bucket): ChartSeries => ({
    key,
    ...(identity && { identity: { ...identity } }),
    values: periodKeys.map(() => 0),
    total: 0,
  })
  for (const bucket of buckets) {
    const position = bucket.date && positions.get(toPeriodKey(bucket.date, rollup, firstDayOfWeek))
    if (typeof position !== 'number') continue
    const { totalTokens = 0, requestCount = 0 } = bucket
    const value = getMetricValue(
      { totalTokens, requestCount, totalCost: getScopedCost(bucket, currency) },
      metric,
    )
    if (value <= 0) continue
    const key = getBucketKey(bucket)
    const own = series.get(key) ?? create(key, bucket.isOther ? undefined : bucket)
    series.set(key, own)
    own.values[position]! += value
    own.total += value
  }
  const other = series.get('other') ?? create('other')
  series.delete('other')
  const ranked = [...series.values()].sort((a, b) => b.total - a.total)
  for (const { values, total } of ranked.slice(topCount)) {
    for (const [index, value] of values.entries()) other.values[index]! += value
    other.total += total
  }
  const top = ranked.slice(0, topCount)
  return other.total > 0 ? [...top, other] : top
}

// ---- the calendar of activity ---------------------------------------------------------------------------

/** A calendar of few days looks lost. */
export const MIN_HEATMAP_DAYS = 182
const DEFAULT_DAYS = 30

interface HeatmapDay {
  date: Date
  key: string
  isFuture: boolean
  isOutsideRange: boolean
}

/** Whole weeks around the range. */
export function buildHeatmapDays(
  buckets: readonly Bucket[],
  range: TimeRange | undefined,
  firstDayOfWeek: number,
): HeatmapDay[] {
  const today = startOfLocalDay(new Date())
  const { first, last } = getHeatmapRange(buckets, range, today)
  const least = addDays(last, 1 - MIN_HEATMAP_DAYS)
  const start = startOfLocalWeek(least < first ? least : first, firstDayOfWeek)
  return Array.from(eachDay(start, endOfLocalWeek(last, firstDayOfWeek)), (date) => ({
    date,
    key: toDateKey(date),
    isFuture: date > today,
    isOutsideRange: date < first || date > last,
  }))
}

function getHeatmapRange(buckets: readonly Bucket[], range: TimeRange | undefined, today: Date) {
  if (range?.from !== undefined) {
    return {
      first: startOfLocalDay(new Date(range.from)),
      last: startOfLocalDay(new Date(range.to ?? Date.now())),
    }
  }
  const earliest = buckets.reduce<string | undefined>(
    (first, { date }) => (date && (!first || date < first) ? date : first),
    undefined,
  )
  return { first: earliest ? parseDateKey(earliest) : addDays(today, 1 - DEFAULT_DAYS), last: today }
}

type Thresholds = readonly [number, number, number]

/** 0 for nothing to 4 for the busiest days. */
export function getIntensity(value: number, thresholds: Thresholds): number {
  if (value <= 0) return 0
  const level = thresholds.findIndex((threshold) => value <= threshold)
  return level < 0 ? 4 : level + 1
}

/** A quarter of the active days on each level. */
export function getThresholds(values: readonly number[]): Thresholds {
  const active = values.filter((value) => value > 0).sort((a, b) => a - b)
  const at = (part: number) => active[Math.max(0, Math.ceil(active.length * part) - 1)] ?? 0
  return [at(0.25), at(0.5), at(0.75)]
}
