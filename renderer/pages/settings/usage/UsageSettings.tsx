import type { UsageGrouping, UsageMetric, UsageStatistics } from '@shared/data/usage'
import { type ReactNode, useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'

import {
  Alert,
  EmptyState,
  getLocaleFirstDayOfWeek,
  SegmentedControl,
  Select,
  SelectContent,
  SelectItem,
  SelectTrigger,
  SelectValue,
} from '@renderer/components/kit'
import { SettingsContentColumn } from '@renderer/components/settings'
import { useQuery } from '@renderer/hooks/dataApi'
import { useProviders } from '@renderer/hooks/providers'
import { usePreference } from '@renderer/hooks/usePreference'

import {
  getLongestStreak,
  getPreviousWindowRange,
  getToday,
  getWindowRange,
  parseDateKey,
  type Rollup,
  toPeriodKey,
  WINDOW_KEYS,
  type WindowKey,
} from './days'
import { createFormats, type UsageFormats } from './formats'
import { InsightCell, MetricCell, MetricStripSkeleton, stripLook } from './MetricStrip'
import {
  type Bucket,
  buildChartSeries,
  getBucketKey,
  getCacheUsageMetrics,
  getScopedCost,
  getTimelinePoints,
} from './statistics'
import { UsageDistributionChart } from './UsageDistributionChart'
import { UsageEntriesTable } from './UsageEntriesTable'
import { UsageHeatmap } from './UsageHeatmap'
import { createBucketLabels } from './usageLabels'
import { seriesColor, UsageTimelineChart } from './UsageTimelineChart'

const GROUPINGS: readonly UsageGrouping[] = ['provider', 'model', 'source', 'apiKey']
const METRICS: readonly UsageMetric[] = ['totalCost', 'totalTokens', 'requestCount']
const ROLLUPS: readonly Rollup[] = ['daily', 'weekly', 'monthly']
const TOP_COUNT = 6
const EMPTY_STATS_BUCKETS: readonly Bucket[] = []

/** What models have consumed and cost. */
export function UsageSettings() {
  const { t, i18n } = useTranslation()
  const [windowKey, setWindowKey] = useState<WindowKey>('30d')
  const [groupBy, setGroupBy] = useState<UsageGrouping>('model')
  const [metric, setMetric] = useState<UsageMetric>('totalTokens')
  const [chosenCurrency, setCurrency] = useState<string>()
  const [rollup, setRollup] = useState<Rollup>('daily')
  const [storedFirstDay] = usePreference('ui.usage.first_day_of_week')
  const firstDayOfWeek = storedFirstDay ?? getLocaleFirstDayOfWeek(i18n.language)
  const { providers } = useProviders()

  // A page that stays open over midnight counts on.
  const today = getToday()
  const range = useMemo(() => getWindowRange(windowKey, parseDateKey(today)), [windowKey, today])
  const previousRange = useMemo(
    () => getPreviousWindowRange(windowKey, parseDateKey(today)),
    [windowKey, today],
  )
  const query = { metric, currency: chosenCurrency, limit: TOP_COUNT }
  const stats = useQuery('/ai-usage-records/stats', { query: { ...range, ...query, groupBy } })
  const currency = stats.data?.totals.costCurrency ?? null
  const days = useQuery('/ai-usage-records/timeline', { query: { ...range, ...query } })
  const timeline = useQuery('/ai-usage-records/timeline', { query: { ...range, ...query, groupBy } })
  const previous = useQuery('/ai-usage-records/stats', {
    enabled: Boolean(previousRange && stats.data),
    query: { ...previousRange, metric, currency: currency ?? undefined, limit: 1 },
  })

  const formats = useMemo(() => createFormats(i18n.language, currency), [i18n.language, currency])
  const labels = useMemo(() => createBucketLabels(groupBy, providers, t), [groupBy, providers, t])
  const dayBuckets = days.data ?? EMPTY_STATS_BUCKETS
  const groupedBuckets = timeline.data ?? EMPTY_STATS_BUCKETS
  const valueOf = (bucket: Bucket) =>
    metric === 'totalCost' ? getScopedCost(bucket, currency) : (bucket[metric] ?? 0)

  const periodKeys = [
    ...new Set(
      getTimelinePoints(dayBuckets, range, () => 0).map(({ date }) =>
        toPeriodKey(date, rollup, firstDayOfWeek),
      ),
    ),
  ]
  const series = buildChartSeries(groupedBuckets, periodKeys, {
    rollup,
    firstDayOfWeek,
    currency,
    metric,
    topCount: TOP_COUNT,
  })
  const error = stats.error ?? days.error ?? timeline.error

  const controls = (
    <div className="flex flex-wrap gap-x-5 gap-y-3">
      <UsageControlRow label={t('settings.usage.controls.window')}>
        <SegmentedControl
          size="sm"
          value={windowKey}
          onValueChange={(key) => {
            setWindowKey(key)
            setRollup(key === 'all' || key === '365d' ? 'monthly' : key === '90d' ? 'weekly' : 'daily')
          }}
          options={WINDOW_KEYS.map((value) => ({ value, label: t(`settings.usage.window.${value}`) }))}
        />
      </UsageControlRow>
      <UsageControlRow label={t('settings.usage.controls.metric')}>
        <SegmentedControl
          size="sm"
          value={metric}
          onValueChange={setMetric}
          options={METRICS.map((value) => ({ value, label: t(`settings.usage.metric.${value}`) }))}
        />
      </UsageControlRow>
      <UsageControlRow label={t('settings.usage.controls.group_by')}>
        <SegmentedControl
          size="sm"
          value={groupBy}
          onValueChange={setGroupBy}
          options={GROUPINGS.map((value) => ({ value, label: t(`settings.usage.group_by.${value}`) }))}
        />
      </UsageControlRow>
      {(stats.data?.currencies.length ?? 0) > 1 && (
        <UsageControlRow label={t('settings.usage.controls.currency')}>
          <Select value={currency ?? ''} onValueChange={setCurrency}>
            <SelectTrigger size="sm" aria-label={t('settings.usage.controls.currency')}>
              <SelectValue />
            </SelectTrigger>
            <SelectContent>
              {stats.data?.currencies.map((code) => (
                <SelectItem key={code} value={code}>
                  {code}
                </SelectItem>
              ))}
            </SelectContent>
          </Select>
        </UsageControlRow>
      )}
    </div>
  )

  if (error) {
    return (
      <UsageResponsiveShell>
        {controls}
        <Alert type="error" message={t('settings.usage.load_failed')} description={error.message} />
      </UsageResponsiveShell>
    )
  }
  if (!stats.data) {
    return (
      <UsageResponsiveShell>
        {controls}
        <MetricStripSkeleton />
      </UsageResponsiveShell>
    )
  }
  const { totals, buckets, other } = stats.data
  if (totals.recordCount === 0) {
    return (
      <UsageResponsiveShell>
        {controls}
        <EmptyState
          title={t('settings.usage.empty.title')}
          description={t('settings.usage.empty.description')}
        />
      </UsageResponsiveShell>
    )
  }

  const getDetails = (bucket: Bucket, label: ReactNode) => ({
    label,
    metric: t(`settings.usage.metric.${metric}`),
    share: formats.percent(totals[metric] > 0 ? valueOf(bucket) / totals[metric] : 0),
    tokens: formats.count(bucket.totalTokens ?? 0),
    requests: formats.count(bucket.requestCount ?? 0),
    cost: formats.cost(getScopedCost(bucket, currency)),
    costCurrency: currency,
    labels: {
      share: t('settings.usage.labels.share'),
      tokens: t('settings.usage.labels.tokens'),
      requests: t('settings.usage.labels.requests'),
      cost: t('settings.usage.labels.cost'),
    },
  })
  const colors = new Map(
    series.map(({ key }, index) => [key, key === 'other' ? seriesColor('other') : seriesColor(index)]),
  )
  const entries = [
    ...buckets.map((bucket, index) => {
      const key = getBucketKey(bucket)
      const label = labels.renderLabel(bucket)
      const details = getDetails(bucket, label)
      return { key, label, value: valueOf(bucket), color: colors.get(key) ?? seriesColor(index), details }
    }),
    ...(other.requestCount > 0
      ? [
          {
            key: 'other',
            label: t('settings.usage.others'),
            value: other[metric],
            color: seriesColor('other'),
            details: getDetails(other, t('settings.usage.others')),
          },
        ]
      : []),
  ].filter(({ value }) => value > 0)

  return (
    <UsageResponsiveShell>
      {controls}
      <UsageMetrics
        stats={stats.data}
        previous={previous.data}
        days={dayBuckets}
        range={range}
        formats={formats}
      />
      <UsageSection
        title={t('settings.usage.over_time')}
        actions={
          <SegmentedControl
            size="sm"
            value={rollup}
            onValueChange={setRollup}
            options={ROLLUPS.map((value) => ({ value, label: t(`settings.usage.rollup.${value}`) }))}
          />
        }
      >
        <UsageTimelineChart
          periodKeys={periodKeys}
          rollup={rollup}
          series={series}
          getLabel={({ identity }) => (identity ? labels.getLabel(identity) : t('settings.usage.others'))}
          formatChartValue={formats.of(metric)}
        />
      </UsageSection>
      <UsageSection title={t('settings.usage.distribution')}>
        <UsageDistributionChart entries={entries} formatChartValue={formats.of(metric)} />
      </UsageSection>
      <UsageSection title={t('settings.usage.activity')}>
        <UsageHeatmap
          buckets={dayBuckets}
          range={windowKey === 'all' ? undefined : range}
          firstDayOfWeek={firstDayOfWeek}
          getValue={valueOf}
          formatValue={formats.of(metric)}
        />
      </UsageSection>
      <UsageInsights stats={stats.data} days={dayBuckets} getValue={valueOf} formats={formats} />
      <UsageSection title={t('settings.usage.records')}>
        <UsageEntriesTable range={range} />
      </UsageSection>
    </UsageResponsiveShell>
  )
}

interface UsageMetricsProps {
  stats: UsageStatistics
  previous: UsageStatistics | undefined
  days: readonly Bucket[]
  range: ReturnType<typeof getWindowRange>
  formats: UsageFormats
}

function UsageMetrics({ stats, previous, days, range, formats }: UsageMetricsProps) {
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
  const costNotes = [
    unpriced > 0 && t('settings.usage.unpriced', { count: unpriced }),
    left.length > 0 && t('settings.usage.other_currencies', { currencies: left.join(', ') }),
  ].filter(Boolean)
  return (
    <div className={stripLook}>
      <MetricCell
        {...shared}
        label={t('settings.usage.metric.totalCost')}
        value={totals.costCurrency ? formats.cost(totals.totalCost) : t('settings.usage.not_priced')}
        trendValues={trendOf('totalCost')}
        delta={changeOf('totalCost')}
        helper={costNotes.join(' · ')}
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

function UsageInsights({ stats: { totals }, days, getValue, formats }: UsageInsightsProps) {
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
          t('settings.usage.labels.requests') + ': ' + formats.count(busiest.requestCount ?? 0)
        }
      />
    </div>
  )
}

// ---- layout ---------------------------------------------------------------------------------------------

/** Its grids follow the width of the page, which the menu and the window both change. */
export function UsageResponsiveShell({ children }: { children: ReactNode }) {
  const { t } = useTranslation()
  return (
    <SettingsContentColumn isWide title={t('settings.usage.title')} innerClassName="@container/usage">
      {children}
    </SettingsContentColumn>
  )
}

export function UsageControlRow({ label, children }: { label: ReactNode; children: ReactNode }) {
  return (
    <div data-ui="settings.usage-control-row" className="flex max-w-full min-w-0 flex-col gap-1.5">
      <span className="text-xs text-muted-foreground">{label}</span>
      <div className="overflow-x-auto">{children}</div>
    </div>
  )
}

interface UsageSectionProps {
  title: ReactNode
  actions?: ReactNode
  children: ReactNode
}

function UsageSection({ title, actions, children }: UsageSectionProps) {
  return (
    <section className="flex min-w-0 flex-col gap-3 rounded-xl border bg-card p-4 @min-[640px]/usage:px-5">
      <div className="flex flex-wrap items-center justify-between gap-2">
        <h2 className="text-sm font-medium">{title}</h2>
        {actions}
      </div>
      {children}
    </section>
  )
}
