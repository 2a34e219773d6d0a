import { useTranslation } from 'react-i18next'

import { cn } from '@renderer/components/kit'
import { getDateLocale } from '@renderer/i18n/dateLocale'
import { labelled } from '@renderer/i18n/formats'

import type { TimeRange } from './days'
import { type Bucket, buildHeatmapDays, getIntensity, getThresholds } from './statistics'

const intensityClassNames = [
  'bg-secondary/70',
  'bg-primary/25',
  'bg-primary/45',
  'bg-primary/70',
  'bg-primary',
] as const

interface UsageHeatmapProps {
  buckets: readonly Bucket[]
  range: TimeRange | undefined
  firstDayOfWeek: number
  getValue: (bucket: Bucket) => number
  formatValue: (value: number) => string
}

/** A column a week, the darker the busier. */
export function UsageHeatmap({ buckets, range, firstDayOfWeek, getValue, formatValue }: UsageHeatmapProps) {
  useTranslation()
  const days = buildHeatmapDays(buckets, range, firstDayOfWeek)
  const values = new Map(buckets.map((bucket) => [bucket.date, getValue(bucket)]))
  const thresholds = getThresholds([...values.values()])
  const format = new Intl.DateTimeFormat(getDateLocale(), { dateStyle: 'medium' })
  return (
    // The newest weeks are at the right, and seen first.
    <div className="flex flex-row-reverse overflow-x-auto">
      <div className="mr-auto grid grid-flow-col grid-rows-7 gap-[3px]">
        {days.map(({ date, key, isFuture, isOutsideRange }) => {
          const value = values.get(key) ?? 0
          return (
            <span
              key={key}
              title={isFuture ? undefined : labelled(format.format(date), formatValue(value))}
              className={cn(
                'size-3 rounded-[3px]',
                intensityClassNames[getIntensity(value, thresholds)],
                isOutsideRange && 'opacity-60',
                isFuture && 'invisible',
              )}
            />
          )
        })}
      </div>
    </div>
  )
}
