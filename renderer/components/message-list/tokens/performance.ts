import type { MessageStats, RuntimeSpan } from '@shared/data/message'
import type { AiUsageRecord } from '@shared/data/usage'

type Lane = 'model' | 'tool' | 'approval' | 'other'

/** A stretch of the time that an answer took. */
export interface Interval {
  id: string
  lane: Lane
  label?: string | undefined
  startedAt: number
  completedAt: number
}

export interface TimingViewModel {
  startedAt?: number
  completedAt?: number
  totalDurationMs?: number | undefined
  modelTokensPerSecond?: number | undefined
  endToEndTokensPerSecond?: number | undefined
  intervals: Interval[]
}

export const PERFORMANCE_LANES: readonly { id: Lane; color: string }[] = [
  { id: 'model', color: 'var(--chart-1, var(--primary))' },
  { id: 'tool', color: 'var(--success)' },
  { id: 'approval', color: 'var(--warning)' },
  { id: 'other', color: 'var(--input)' },
]

const perSecond = (tokens: number | undefined, ms: number | undefined): number | undefined =>
  tokens && ms && ms > 0 ? tokens / (ms / 1000) : undefined

/** How quickly the model wrote, without the time for tools and for the user. */
export function getMessageModelTokensPerSecond(stats: MessageStats): number | undefined {
  if (!stats.runtimeTiming) return buildLegacyViewModel(stats).modelTokensPerSecond
  const { measuredOutputTokens, generationDurationMs } = stats.providerPerformance ?? {}
  return perSecond(measuredOutputTokens, generationDurationMs)
}

/** `now` is where the stretches of an answer end that still comes. */
export function buildRuntimeViewModel(
  stats: MessageStats,
  records: readonly AiUsageRecord[],
  now: number,
): TimingViewModel {
  const { startedAt, completedAt, spans } = stats.runtimeTiming!
  const end = completedAt ?? now
  const totalDurationMs = completedAt === undefined ? undefined : Math.max(0, completedAt - startedAt)
  const measured = [
    ...records.flatMap((record) => intervalFromUsageRecord(record) ?? []),
    ...spans.flatMap((span) => intervalFromRuntimeSpan(span, end) ?? []),
  ]
  return {
    startedAt,
    completedAt: end,
    totalDurationMs,
    modelTokensPerSecond: getMessageModelTokensPerSecond(stats),
    endToEndTokensPerSecond: perSecond(stats.outputTokens, totalDurationMs),
    intervals: [...measured, ...complementIntervals(startedAt, end, measured)],
  }
}

function intervalFromRuntimeSpan(span: RuntimeSpan, rangeEnd: number): Interval | undefined {
  const { id, kind, startedAt, completedAt = rangeEnd } = span
  if (completedAt <= startedAt) return undefined
  const isTool = kind === 'tool-execution'
  const label = span['toolName'] ?? span[isTool ? 'toolCallId' : 'approvalId']
  return {
    id,
    lane: isTool ? 'tool' : 'approval',
    label: typeof label === 'string' ? label : undefined,
    startedAt,
    completedAt,
  }
}

function intervalFromUsageRecord(record: AiUsageRecord): Interval | undefined {
  const completedAt = Date.parse(record.createdAt)
  const duration = record.timeCompletionMs
  if (record.recordKind !== 'invocation' || Number.isNaN(completedAt) || !duration || duration < 0)
    return undefined
  const { id, modelName, modelId, providerName, providerId, modality } = record
  const label = modelName ?? modelId ?? providerName ?? providerId ?? modality
  return { id, lane: 'model', label: label ?? undefined, startedAt: completedAt - duration, completedAt }
}

/** The stretches of a range in which nothing was measured. */
function complementIntervals(
  startedAt: number,
  completedAt: number,
  measured: readonly Pick<Interval, 'startedAt' | 'completedAt'>[],
): Interval[] {
  const gaps: Interval[] = []
  const leaveGap = (from: number, to: number) => {
    if (to > from) gaps.push({ id: `other:${gaps.length}`, lane: 'other', startedAt: from, completedAt: to })
  }
  let end = startedAt
  for (const interval of measured.toSorted((a, b) => a.startedAt - b.startedAt)) {
    const from = Math.max(startedAt, interval.startedAt)
    const to = Math.min(completedAt, interval.completedAt)
    if (to <= from) continue
    leaveGap(end, from)
    end = Math.max(end, to)
  }
  leaveGap(end, completedAt)
  return gaps
}

const clamp = (value: number, most: number) => Math.min(Math.max(value, 0), most)

/** Older messages have three durations alone. */
export function buildLegacyViewModel(stats: MessageStats): TimingViewModel {
  const { timeCompletionMs: total = 0, timeFirstTokenMs = 0, timeThinkingMs = 0, outputTokens } = stats
  if (total <= 0) return { intervals: [] }
  const firstToken = Math.min(timeFirstTokenMs, total)
  const reasoning = clamp(timeThinkingMs, total)
  const waiting = Math.max(0, firstToken - Math.min(reasoning, firstToken))
  const written = Math.min(total, waiting + reasoning)
  const intervals: Interval[] = [
    {
      id: 'legacy-waiting-first-token',
      lane: 'other',
      label: 'waiting-first-token',
      startedAt: 0,
      completedAt: waiting,
    },
    {
      id: 'legacy-reasoning-time',
      lane: 'model',
      label: 'reasoning-time',
      startedAt: waiting,
      completedAt: written,
    },
    {
      id: 'legacy-text-generation',
      lane: 'model',
      label: 'text-generation',
      startedAt: written,
      completedAt: total,
    },
  ]
  return {
    startedAt: 0,
    completedAt: total,
    totalDurationMs: total,
    modelTokensPerSecond: perSecond(outputTokens, total - firstToken),
    endToEndTokensPerSecond: perSecond(outputTokens, total),
    intervals: intervals.filter((interval) => interval.completedAt > interval.startedAt),
  }
}
