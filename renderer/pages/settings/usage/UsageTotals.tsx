import type { UsageMetric, UsageStatistics } from '@shared/data/usage'
import { useTranslation } from 'react-i18next'

import { formatList, labelled } from '@renderer/i18n/formats'

import { getLongestStreak, type getWindowRange, parseDateKey } from './days'
import type { UsageFormats } from './formats'
import { InsightCell, MetricCell, stripLook } from './MetricStrip'
import { UnpricedRequests } from './UnpricedRequests'
import { type Bucket, getCacheUsageMetrics, getTimelinePoints } from './statistics'

interface UsageMetricsProps {
  stats: UsageStatistics
  previous: UsageStatistics | undefined
  days: readonly Bucket[]
  range: ReturnType<typeof getWindowRange>
  formats: UsageFormats
}

/** The sums of the time that is shown, beside those of the time before. */
export function UsageMetrics({ stats, previous, days, range, formats }: UsageMetricsProps) {
  const { t } = useTranslation()
  const { totals, currencies } = stats
  const cache = getCacheUsageMetrics([totals])
  const earlier = previous?.totals
  const changeOf = (metric: UsageMetric) =>
    earlier && earlier[metric] > 0 ? totals[metric] / earlier[metric] - 1 : undefined
  const trendOf = (metric: UsageMetric) =>
    getTimelinePoints(days, range, (day) => day[metric] ?? 0).map(({ value }) => value)
  const left = currencies.filter((code) => code !== totals.costCurrency)
  const shared = { deltaLabel: t('settings.usage.compared'), formatDelta: formats.change }
  const unpriced = totals.unpricedRequestCount
  const others = left.length > 0 && t('settings.usage.other_currencies', { currencies: formatList(left) })
  return (
    <div className={stripLook}>
      <MetricCell
        {...shared}
        label={t('settings.usage.metric.totalCost')}
        value={totals.costCurrency ? formats.cost(totals.totalCost) : t('settings.usage.not_priced')}
        trendValues={trendOf('totalCost')}
        delta={changeOf('totalCost')}
        helper={
          (unpriced > 0 || others) && (
            <>
              {unpriced > 0 && <UnpricedRequests count={unpriced} range={range} formats={formats} />}
              {unpriced > 0 && others && ' · '}
              {others}
            </>
          )
        }
      />
      <MetricCell
        {...shared}
        label={t('settings.usage.metric.totalTokens')}
        value={formats.count(totals.totalTokens)}
        trendValues={trendOf('totalTokens')}
        delta={changeOf('totalTokens')}
      />
      <MetricCell
        {...shared}
        label={t('settings.usage.metric.requestCount')}
        value={formats.count(totals.requestCount)}
        trendValues={trendOf('requestCount')}
        delta={changeOf('requestCount')}
      />
      <MetricCell
        {...shared}
        label={t('settings.usage.metric.cacheHitRate')}
        value={cache.hitRate === undefined ? '–' : formats.percent(cache.hitRate)}
      />
    </div>
  )
}

interface UsageInsightsProps {
  stats: UsageStatistics
  days: readonly Bucket[]
  getValue: (bucket: Bucket) => number
  formats: UsageFormats
}

export function UsageInsights({ stats: { totals }, days, getValue, formats }: UsageInsightsProps) {
  const { t } = useTranslation()
  const active = days.flatMap(({ date, requestCount = 0 }) => (date && requestCount > 0 ? date : []))
  const busiest = days.reduce<Bucket | undefined>(
    (best, day) => (!best || getValue(day) > getValue(best) ? day : best),
    undefined,
  )
  return (
    <div className="grid grid-cols-1 gap-3 @min-[560px]/usage:grid-cols-3">
      <InsightCell
        label={t('settings.usage.active_days')}
        value={t('settings.usage.days', { count: active.length })}
      />
      <InsightCell
        label={t('settings.usage.longest_streak')}
        value={t('settings.usage.days', { count: getLongestStreak(active) })}
      />
      <InsightCell
        label={t('settings.usage.busiest_day')}
        value={busiest?.date ? formats.day(parseDateKey(busiest.date)) : '–'}
        helper={
          busiest &&
          totals.requestCount > 0 &&
          labelled(t('settings.usage.labels.requests'), formats.count(busiest.requestCount ?? 0))
        }
      />
    </div>
  )
}
