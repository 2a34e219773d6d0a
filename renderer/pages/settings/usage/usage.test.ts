import { describe, expect, it } from 'vitest'

import { getLongestStreak, getPreviousWindowRange, getWindowRange, toPeriodKey } from './days'
import {
  type Bucket,
  buildChartSeries,
  buildHeatmapDays,
  getBucketKey,
  getCacheUsageMetrics,
  getIntensity,
  getTimelinePoints,
  MIN_HEATMAP_DAYS,
} from './statistics'

const MARCH_31_2024 = new Date(2024, 2, 31, 12)

it('counts days by the calendar, also when the clocks change', () => {
  const now = new Date(2024, 2, 14, 18)
  expect(getWindowRange('7d', now).from).toBe(new Date(2024, 2, 8).getTime())
  expect(getPreviousWindowRange('7d', now)).toEqual({
    from: new Date(2024, 2, 1).getTime(),
    to: new Date(2024, 2, 7, 23, 59, 59, 999).getTime(),
  })
  const range = getWindowRange('30d', MARCH_31_2024)
  const points = getTimelinePoints([{ date: '2024-03-10', requestCount: 3 }], range, (b) => b.requestCount!)
  expect(points).toHaveLength(30)
  expect(points.filter(({ value }) => value > 0)).toEqual([{ date: '2024-03-10', value: 3 }])
  expect(getLongestStreak(['2024-03-31', '2024-03-30', '2024-04-01', '2024-04-03'])).toBe(3)
  expect(getTimelinePoints([], {}, () => 1)).toEqual([])
})

it.each([
  ['2024-03-06', 'weekly', 1, '2024-03-04'],
  ['2024-03-10', 'weekly', 1, '2024-03-04'],
  ['2024-03-06', 'weekly', 0, '2024-03-03'],
  ['2024-03-06', 'monthly', 1, '2024-03-01'],
  ['2024-03-06', 'daily', 1, '2024-03-06'],
] as const)('puts %s into its %s period', (day, rollup, first, period) => {
  expect(toPeriodKey(day, rollup, first)).toBe(period)
})

describe('series', () => {
  const usd = (providerId: string, totalCost: number, more: Bucket = {}): Bucket => ({
    date: '2024-03-06',
    providerId,
    totalCost,
    costCurrency: 'USD',
    ...more,
  })
  const build = (buckets: Bucket[]) =>
    buildChartSeries(buckets, ['2024-03-06'], {
      rollup: 'daily',
      firstDayOfWeek: 1,
      currency: 'USD',
      metric: 'totalCost',
      topCount: 2,
    }).map(({ key, total }) => [key, total])

  it('shows the greatest and adds up the others, in one currency', () => {
    const [a, b] = [getBucketKey(usd('a', 10)), getBucketKey(usd('b', 7))]
    expect(a).toBe('a---::-')
    expect(build([usd('c', 5), usd('a', 10), usd('d', 3), usd('b', 7)])).toEqual([
      [a, 10],
      [b, 7],
      ['other', 8],
    ])
    expect(
      build([usd('a', 10), usd('b', 7), usd('c', 9, { costCurrency: 'CNY' }), usd('', 1, { isOther: true })]),
    ).toEqual([
      [a, 10],
      [b, 7],
      ['other', 1],
    ])
  })
})

it('shows activity in whole weeks, and knows what no service has told', () => {
  const days = buildHeatmapDays([], undefined, 1)
  expect(days.length % 7).toBe(0)
  expect(days.length).toBeGreaterThanOrEqual(MIN_HEATMAP_DAYS)
  expect(days.filter((day) => !day.isOutsideRange)).toHaveLength(30)
  expect([0, 2, 5, 9, 10].map((value) => getIntensity(value, [2, 5, 9]))).toEqual([0, 1, 2, 3, 4])
  expect(getCacheUsageMetrics([{}]).hitRate).toBeUndefined()
  expect(getCacheUsageMetrics([{ totalNoCacheTokens: 1, totalCacheReadTokens: 3 }]).hitRate).toBe(0.75)
})
