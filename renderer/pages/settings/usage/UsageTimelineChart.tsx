import { useTranslation } from 'react-i18next'

import { getDateLocale } from '@renderer/i18n/dateLocale'
import { NormalTooltip } from '@renderer/components/kit'

import { parseDateKey, type Rollup } from './days'
import type { ChartSeries } from './statistics'

const COLORS = 6

export const seriesColor = (index: number | 'other'): string =>
  `var(--series-${index === 'other' ? 'other' : (index % COLORS) + 1})`

interface UsageTimelineChartProps {
  periodKeys: readonly string[]
  rollup: Rollup
  series: readonly ChartSeries[]
  getLabel: (series: ChartSeries) => string
  formatChartValue: (value: number) => string
}

/** A bar a period, made of its groups. */
export function UsageTimelineChart({
  periodKeys,
  rollup,
  series,
  getLabel,
  formatChartValue,
}: UsageTimelineChartProps) {
  useTranslation()
  const format = new Intl.DateTimeFormat(
    getDateLocale(),
    rollup === 'monthly' ? { year: 'numeric', month: 'short' } : { month: 'short', day: 'numeric' },
  )
  const nameOf = (key: string | undefined) => key && format.format(parseDateKey(key))
  const sums = periodKeys.map((_, index) => series.reduce((sum, { values }) => sum + values[index]!, 0))
  const max = Math.max(0, ...sums)
  return (
    <div className="flex flex-col gap-1.5">
      <div
        className="flex h-40 items-end gap-px"
        role="img"
        aria-label={periodKeys
          .map((key, index) => `${nameOf(key)}: ${formatChartValue(sums[index]!)}`)
          .join('; ')}
      >
        {periodKeys.map((key, index) => {
          const parts = series.filter(({ values }) => values[index]! > 0)
          const details = (
            <span className="flex flex-col gap-0.5">
              <span className="font-medium">
                {nameOf(key)}: {formatChartValue(sums[index]!)}
              </span>
              {parts.map((part) => (
                <span key={part.key}>
                  {getLabel(part)}: {formatChartValue(part.values[index]!)}
                </span>
              ))}
            </span>
          )
          return (
            <NormalTooltip key={key} content={details}>
              <span className="flex h-full min-w-0 flex-1 flex-col justify-end hover:bg-accent">
                <span
                  className="mx-auto flex w-full max-w-8 flex-col-reverse overflow-hidden rounded-t-sm"
                  style={{ height: max > 0 ? `${(sums[index]! / max) * 100}%` : 0 }}
                >
                  {parts.map((part) => (
                    <span
                      key={part.key}
                      style={{
                        flexGrow: part.values[index]! / sums[index]!,
                        backgroundColor:
                          part.key === 'other' ? seriesColor('other') : seriesColor(series.indexOf(part)),
                      }}
                    />
                  ))}
                </span>
              </span>
            </NormalTooltip>
          )
        })}
      </div>
      <div className="flex justify-around text-xs text-muted-foreground has-[>:nth-child(2)]:justify-between">
        <span>{nameOf(periodKeys[0])}</span>
        {periodKeys.length > 1 && <span>{nameOf(periodKeys.at(-1))}</span>}
      </div>
    </div>
  )
}
