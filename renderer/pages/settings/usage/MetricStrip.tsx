import type { ReactNode } from 'react'

import { Skeleton } from '@renderer/components/kit'

export const stripLook =
  'grid grid-cols-1 gap-3 @min-[560px]/usage:grid-cols-2 @min-[900px]/usage:grid-cols-4'
const cellLook = 'flex min-w-0 flex-col gap-1 rounded-xl border bg-card px-4 py-3 @min-[640px]/usage:px-5'

type FormatDelta = (change: number) => string

interface MetricCellProps {
  label: ReactNode
  value: ReactNode
  helper?: ReactNode
  trendValues?: readonly number[]
  delta?: number
  deltaLabel: ReactNode
  formatDelta: FormatDelta
}

export function MetricCell({
  label,
  value,
  helper,
  trendValues = [],
  delta,
  deltaLabel,
  formatDelta,
}: MetricCellProps) {
  return (
    <div data-ui="settings.metric-cell" className={cellLook}>
      <span className="text-xs text-muted-foreground">{label}</span>
      <span className="flex items-center justify-between gap-2">
        <span className="truncate text-xl font-semibold tabular-nums">{value}</span>
        {trendValues.some((trend) => trend > 0) && <MetricSparkline values={trendValues} />}
      </span>
      <MetricDelta change={delta} label={deltaLabel} formatDelta={formatDelta} />
      {helper && <span className="text-xs text-muted-foreground">{helper}</span>}
    </div>
  )
}

interface MetricDeltaProps {
  change: number | undefined
  label: ReactNode
  formatDelta: FormatDelta
}

function MetricDelta({ change, label, formatDelta }: MetricDeltaProps) {
  if (change === undefined) return null
  const tone = change > 0 ? 'text-success' : change < 0 ? 'text-destructive' : 'text-muted-foreground'
  return (
    <span data-ui="settings.metric-delta" className="text-xs text-muted-foreground">
      <span className={`font-medium ${tone}`}>{formatDelta(change)}</span> {label}
    </span>
  )
}

const WIDTH = 48
const HEIGHT = 32
const MAX_POINTS = 64

function getSparklinePoints(values: readonly number[]): string {
  const shown = values.slice(-MAX_POINTS)
  const max = Math.max(0, ...shown)
  const min = Math.min(max, ...shown)
  const step = shown.length > 1 ? WIDTH / (shown.length - 1) : WIDTH
  return shown
    .map((value, index) => {
      const ratio = max === min ? 0.5 : (value - min) / (max - min)
      return `${index * step},${HEIGHT - ratio * (HEIGHT - 4) - 2}`
    })
    .join(' ')
}

function MetricSparkline({ values }: { values: readonly number[] }) {
  return (
    <svg
      data-ui="settings.metric-sparkline"
      aria-hidden
      viewBox={`0 0 ${WIDTH} ${HEIGHT}`}
      preserveAspectRatio="none"
      className="h-8 w-12 shrink-0 text-primary"
    >
      <polyline
        points={getSparklinePoints(values)}
        fill="none"
        stroke="currentColor"
        strokeWidth={2}
        strokeLinecap="round"
        strokeLinejoin="round"
      />
    </svg>
  )
}

export function MetricStripSkeleton() {
  return (
    <div data-ui="settings.metric-strip-skeleton" className={stripLook}>
      {['cost', 'tokens', 'requests', 'cache'].map((name) => (
        <Skeleton key={name} className="h-20 rounded-xl" />
      ))}
    </div>
  )
}

export function InsightCell({ label, value, helper }: Pick<MetricCellProps, 'label' | 'value' | 'helper'>) {
  return (
    <div data-ui="settings.insight-cell" className={cellLook}>
      <span className="text-xs text-muted-foreground">{label}</span>
      <span className="truncate text-base font-medium tabular-nums">{value}</span>
      {helper && <span className="text-xs text-muted-foreground">{helper}</span>}
    </div>
  )
}
