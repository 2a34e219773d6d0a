import { useTranslation } from 'react-i18next'

import { formatPercent } from '@renderer/i18n/formats'

import { type Interval, PERFORMANCE_LANES, type TimingViewModel } from './performance'

const LEGACY = 'legacy-'
const LEGACY_LABELS: Record<string, string> = {
  'legacy-waiting-first-token': 'waiting_first_token',
  'legacy-reasoning-time': 'reasoning_time',
  'legacy-text-generation': 'text_generation',
}
const LEGACY_COLORS: Record<string, string> = {
  'legacy-waiting-first-token': 'bg-amber-400',
  'legacy-reasoning-time': 'bg-fuchsia-400',
  'legacy-text-generation': 'bg-blue-400',
}

interface TimelineProps {
  performance: TimingViewModel
  formatMilliseconds: (ms: number) => string
}

/** When the model, its tools and the user had their turn. */
export function PerformanceTimeline({ performance, formatMilliseconds }: TimelineProps) {
  const { t } = useTranslation()
  const { startedAt, completedAt, intervals } = performance
  if (startedAt === undefined || completedAt === undefined || completedAt <= startedAt) return null
  const total = completedAt - startedAt
  if (intervals.some(({ id }) => id.startsWith(LEGACY))) {
    return <SegmentedBar intervals={intervals} total={total} formatMilliseconds={formatMilliseconds} />
  }
  return (
    <div data-ui="chat.performance-timeline.message-performance-timeline" className="flex flex-col gap-1.5">
      {PERFORMANCE_LANES.map(({ id: lane, color }) => {
        const label = t(`chat.message.token_details.lane.${lane}`)
        return (
          <div key={lane} className="grid grid-cols-[5rem_1fr] items-center gap-2">
            <span className="truncate text-muted-foreground">{label}</span>
            <div className="relative h-2 overflow-hidden rounded-full bg-muted">
              {intervals
                .filter((interval) => interval.lane === lane)
                .map((interval) => {
                  const duration = interval.completedAt - interval.startedAt
                  const left = Math.max(0, ((interval.startedAt - startedAt) / total) * 100)
                  return (
                    <span
                      key={interval.id}
                      title={`${interval.label ?? label} · ${formatMilliseconds(duration)}`}
                      className="absolute inset-y-0 rounded-full"
                      style={{
                        left: `${left}%`,
                        width: `${Math.min(100 - left, Math.max(0.5, (duration / total) * 100))}%`,
                        backgroundColor: color,
                      }}
                    />
                  )
                })}
            </div>
          </div>
        )
      })}
    </div>
  )
}

interface SegmentedBarProps {
  intervals: readonly Interval[]
  total: number
  formatMilliseconds: (ms: number) => string
}

function SegmentedBar({ intervals, total, formatMilliseconds }: SegmentedBarProps) {
  const { t } = useTranslation()
  const segments = intervals.map(({ id, startedAt, completedAt }) => ({
    id,
    label: t(`chat.message.token_details.${LEGACY_LABELS[id] ?? 'request_duration'}`),
    color: LEGACY_COLORS[id] ?? 'bg-input',
    duration: completedAt - startedAt,
  }))
  return (
    <div className="flex flex-col gap-1.5">
      <div className="flex h-2 overflow-hidden rounded-full">
        {segments.map(({ id, color, duration }) => (
          <span key={id} className={color} style={{ width: `${(duration / total) * 100}%` }} />
        ))}
      </div>
      {segments.map(({ id, label, color, duration }) => (
        <div key={id} className="flex items-center gap-2">
          <span className={`size-2 rounded-full ${color}`} />
          <span className="flex-1 text-muted-foreground">{label}</span>
          <span className="tabular-nums">
            {formatMilliseconds(duration)} · {formatPercent(duration / total)}
          </span>
        </div>
      ))}
    </div>
  )
}
