import type { UsageGrouping, UsageMetric } from '@shared/data/usage'
import { type ReactNode, useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { getDateLocale } from '@renderer/i18n/dateLocale'
import {
  Alert,
  EmptyState,
  getLocaleFirstDayOfWeek,
  OptionSelect,
  SegmentedControl,
} from '@renderer/components/kit'
import { useQuery } from '@renderer/hooks/dataApi'
import { useProviders } from '@renderer/hooks/providers'
import { usePreference } from '@renderer/hooks/usePreference'
import { formatErrorMessage } from '@renderer/services/errors'

import {
  getPreviousWindowRange,
  getToday,
  getWindowRange,
  parseDateKey,
  type Rollup,
  toPeriodKey,
  WINDOW_KEYS,
  type WindowKey,
} from './days'
import { createFormats } from './formats'
import { UsageControlRow, UsageResponsiveShell, UsageSection } from './layout'
import { MetricStripSkeleton } from './MetricStrip'
import { type Bucket, buildChartSeries, getBucketKey, getScopedCost, getTimelinePoints } from './statistics'
import { UsageDistributionChart } from './UsageDistributionChart'
import { UsageEntriesTable } from './UsageEntriesTable'
import { UsageHeatmap } from './UsageHeatmap'
import { createBucketLabels } from './usageLabels'
import { UsageInsights, UsageMetrics } from './UsageTotals'
import { seriesColor, UsageTimelineChart } from './UsageTimelineChart'

const GROUPINGS: readonly UsageGrouping[] = ['provider', 'model', 'source', 'apiKey']
const METRICS: readonly UsageMetric[] = ['totalCost', 'totalTokens', 'requestCount']
const ROLLUPS: readonly Rollup[] = ['daily', 'weekly', 'monthly']
const TOP_COUNT = 6
const EMPTY_STATS_BUCKETS: readonly Bucket[] = []

/** What models have consumed and cost. */
export function UsageSettings() {
  const { t } = useTranslation()
  const locale = getDateLocale()
  const [windowKey, setWindowKey] = useState<WindowKey>('30d')
  const [groupBy, setGroupBy] = useState<UsageGrouping>('model')
  const [metric, setMetric] = useState<UsageMetric>('totalTokens')
  const [chosenCurrency, setCurrency] = useState<string>()
  const [rollup, setRollup] = useState<Rollup>('daily')
  const [storedFirstDay] = usePreference('ui.usage.first_day_of_week')
  const firstDayOfWeek = storedFirstDay ?? getLocaleFirstDayOfWeek(locale)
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

  const formats = useMemo(() => createFormats(locale, currency), [locale, currency])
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
          <OptionSelect
            size="sm"
            aria-label={t('settings.usage.controls.currency')}
            value={currency}
            options={(stats.data?.currencies ?? []).map((code) => ({ value: code, label: code }))}
            onValueChange={setCurrency}
          />
        </UsageControlRow>
      )}
    </div>
  )

  if (error) {
    return (
      <UsageResponsiveShell>
        {controls}
        <Alert
          type="error"
          message={t('settings.usage.load_failed')}
          description={formatErrorMessage(error)}
        />
      </UsageResponsiveShell>
    )
  }
  // Both come within a moment, and what stands below would move.
  if (!stats.data || (!previous.data && previous.isLoading)) {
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
  // Local models cost nothing, and empty charts would look as if something was missing.
  const nothing = entries.length === 0 && (
    <p className="text-sm text-muted-foreground">{t('settings.usage.not_priced')}</p>
  )

  return (
    <UsageResponsiveShell>
      {controls}
      <UsageMetrics
        stats={stats.data}
        // What was asked for another time stays at hand, and nothing comes before all of it.
        previous={previousRange && previous.data}
        days={dayBuckets}
        range={range}
        formats={formats}
      />
      <UsageSection
        title={t('settings.usage.over_time')}
        actions={
          <SegmentedControl
            size="sm"
            aria-label={t('settings.usage.over_time')}
            value={rollup}
            onValueChange={setRollup}
            options={ROLLUPS.map((value) => ({ value, label: t(`settings.usage.rollup.${value}`) }))}
          />
        }
      >
        {nothing || (
          <UsageTimelineChart
            periodKeys={periodKeys}
            rollup={rollup}
            series={series}
            getLabel={({ identity }) => (identity ? labels.getLabel(identity) : t('settings.usage.others'))}
            formatChartValue={formats.of(metric)}
          />
        )}
      </UsageSection>
      <UsageSection title={t('settings.usage.distribution')}>
        {nothing || <UsageDistributionChart entries={entries} formatChartValue={formats.of(metric)} />}
      </UsageSection>
      <UsageSection title={t('settings.usage.activity')}>
        {nothing || (
          <UsageHeatmap
            buckets={dayBuckets}
            range={windowKey === 'all' ? undefined : range}
            firstDayOfWeek={firstDayOfWeek}
            getValue={valueOf}
            formatValue={formats.of(metric)}
          />
        )}
      </UsageSection>
      <UsageInsights stats={stats.data} days={dayBuckets} getValue={valueOf} formats={formats} />
      <UsageSection title={t('settings.usage.records')}>
        <UsageEntriesTable range={range} />
      </UsageSection>
    </UsageResponsiveShell>
  )
}
