import { presentOrNone, withoutAbsent } from '@shared/utils/withoutAbsent'
import type { LanguageModelUsage } from 'ai'

import type { MessageStats } from '@shared/data/message'

import type { HookSet } from './hooks'

/** The tokens of the steps of one run. A detail that no step reports stays absent. */
type UsageTotal = Pick<LanguageModelUsage, 'inputTokens' | 'outputTokens' | 'totalTokens' | 'raw'> & {
  inputTokenDetails?: Partial<LanguageModelUsage['inputTokenDetails']>
  outputTokenDetails?: Partial<LanguageModelUsage['outputTokenDetails']>
}

const ZERO_USAGE: UsageTotal = { inputTokens: 0, outputTokens: 0, totalTokens: 0 }

function mergeUsage(a: UsageTotal, b: UsageTotal): UsageTotal {
  const inputTokenDetails = addDetails(a.inputTokenDetails, b.inputTokenDetails)
  const outputTokenDetails = addDetails(a.outputTokenDetails, b.outputTokenDetails)
  const raw = b.raw ?? a.raw
  return {
    inputTokens: (a.inputTokens ?? 0) + (b.inputTokens ?? 0),
    outputTokens: (a.outputTokens ?? 0) + (b.outputTokens ?? 0),
    totalTokens: (a.totalTokens ?? 0) + (b.totalTokens ?? 0),
    ...(inputTokenDetails && { inputTokenDetails }),
    ...(outputTokenDetails && { outputTokenDetails }),
    ...(raw && { raw }),
  }
}

/** `contextTokens`: how much of the model's window the conversation fills. */
export function usageToStats(total: UsageTotal, contextTokens?: number): MessageStats {
  const { inputTokens, outputTokens, totalTokens } = total
  return withoutAbsent({
    inputTokens,
    outputTokens,
    totalTokens,
    contextTokens,
    inputTokenDetails: presentOrNone(total.inputTokenDetails),
    outputTokenDetails: presentOrNone(total.outputTokenDetails),
  })
}

/** Counts along and tells after each step what it has cost so far. */
export function observeUsage(tell: (stats: MessageStats) => void): HookSet {
  let total = ZERO_USAGE
  return {
    onStart: () => {
      total = ZERO_USAGE
    },
    onStepFinish: ({ usage }) => {
      if (!usage) return
      total = mergeUsage(total, usage)
      tell(usageToStats(total, typeof usage.inputTokens === 'number' ? usage.totalTokens : undefined))
    },
  }
}

function addDetails<Details extends Record<string, number | undefined>>(
  a: Details | undefined,
  b: Details | undefined,
): Details | undefined {
  if (!a || !b) return a ?? b
  const sum = { ...a }
  for (const name of Object.keys(b) as (keyof Details)[]) {
    if (b[name] !== undefined) sum[name] = ((a[name] ?? 0) + b[name]) as Details[keyof Details]
  }
  return sum
}
