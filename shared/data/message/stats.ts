import { z } from 'zod'

/** A span of time within an answer, such as a running tool or a wait for the user's approval. */
const RuntimeSpanSchema = z.looseObject({
  id: z.string(),
  kind: z.string(),
  startedAt: z.number(),
  completedAt: z.number().optional(),
})
export type RuntimeSpan = z.infer<typeof RuntimeSpanSchema>

/** All times in milliseconds since 1970. */
const RuntimeTimingSchema = z.object({
  startedAt: z.number(),
  completedAt: z.number().optional(),
  spans: z.array(RuntimeSpanSchema),
})
export type RuntimeTiming = z.infer<typeof RuntimeTimingSchema>

/**
 * Timing, tokens and costs of an answer. The runtime writes timing and context size with the message, the usage records
 * write tokens and costs; each merges only its own fields.
 */
const MessageStatsSchema = z.looseObject({
  runtimeTiming: RuntimeTimingSchema.optional(),
  contextTokens: z.number().optional(),
  /** Older messages have these three in place of `runtimeTiming`. */
  timeFirstTokenMs: z.number().optional(),
  timeCompletionMs: z.number().optional(),
  timeThinkingMs: z.number().optional(),

  inputTokens: z.number().optional(),
  outputTokens: z.number().optional(),
  totalTokens: z.number().optional(),
  inputTokenDetails: z
    .object({
      noCacheTokens: z.number().optional(),
      cacheReadTokens: z.number().optional(),
      cacheWriteTokens: z.number().optional(),
    })
    .optional(),
  outputTokenDetails: z
    .object({ textTokens: z.number().optional(), reasoningTokens: z.number().optional() })
    .optional(),
  requestCount: z.number().optional(),
  estimatedRequestCount: z.number().optional(),
  unpricedRequestCount: z.number().optional(),
  costs: z
    .array(
      z.object({
        currency: z.string(),
        amount: z.number(),
        providerReportedRequestCount: z.number(),
        computedRequestCount: z.number(),
      }),
    )
    .optional(),
  providerPerformance: z
    .object({ measuredOutputTokens: z.number(), generationDurationMs: z.number() })
    .optional(),
})
export type MessageStats = z.infer<typeof MessageStatsSchema>

const LEGACY_TIMES = ['timeFirstTokenMs', 'timeCompletionMs', 'timeThinkingMs'] as const

/** Merges what the runtime reports into the stored stats; nothing at all gives undefined. */
export function mergeMessageRuntimeStats(
  stored: MessageStats | null | undefined,
  incoming: MessageStats | null | undefined,
): MessageStats | undefined {
  const merged: MessageStats = { ...stored }
  if (incoming?.contextTokens !== undefined) merged.contextTokens = incoming.contextTokens
  const runtimeTiming = mergeMessageRuntimeTiming(stored?.runtimeTiming, incoming?.runtimeTiming)
  if (runtimeTiming) {
    merged.runtimeTiming = runtimeTiming
    for (const field of LEGACY_TIMES) delete merged[field]
  }
  return Object.keys(merged).length > 0 ? merged : undefined
}

export function mergeMessageRuntimeTiming(
  stored: RuntimeTiming | undefined,
  incoming: RuntimeTiming | undefined,
): RuntimeTiming | undefined {
  if (!stored || !incoming) return stored ?? incoming
  const spans = new Map(stored.spans.map((span) => [span.id, span]))
  for (const span of incoming.spans) {
    const earlier = spans.get(span.id)
    spans.set(span.id, earlier ? mergeRuntimeSpan(earlier, span) : span)
  }
  return {
    ...mergeTimes(stored, incoming),
    spans: [...spans.values()].sort((a, b) => a.startedAt - b.startedAt || (a.id < b.id ? -1 : 1)),
  }
}

/** Merges two reports of a span. If their kinds differ, they only share an id, and the stored one stays. */
function mergeRuntimeSpan(stored: RuntimeSpan, incoming: RuntimeSpan): RuntimeSpan {
  if (stored.kind !== incoming.kind) return stored
  return { ...stored, ...incoming, ...mergeTimes(stored, incoming) }
}

type Times = Pick<RuntimeTiming, 'startedAt' | 'completedAt'>

function mergeTimes(a: Times, b: Times): Times {
  const startedAt = Math.min(a.startedAt, b.startedAt)
  if (a.completedAt === undefined && b.completedAt === undefined) return { startedAt }
  return { startedAt, completedAt: Math.max(a.completedAt ?? 0, b.completedAt ?? 0) }
}
