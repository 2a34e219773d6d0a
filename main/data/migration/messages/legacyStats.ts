import type { MessageStats } from '@shared/data/message'
import { isRecord } from '@shared/utils/isRecord'
import { presentOrNone } from '@shared/utils/withoutAbsent'

/** What a message of the earlier generation says of tokens, costs and times. A figure that can't be is left out. */
export function mergeStats(usage: unknown, metrics: unknown, requestCount = 1): MessageStats | null {
  return presentOrNone({ ...usageOf(usage, requestCount), ...timesOf(metrics) }) ?? null
}

function usageOf(usage: unknown, requestCount: number): MessageStats {
  if (!isRecord(usage)) return {}
  const amount = figure(usage['cost'])
  const reasoningTokens = count(usage['thoughts_tokens'])
  return {
    inputTokens: count(usage['prompt_tokens']),
    outputTokens: count(usage['completion_tokens']),
    totalTokens: count(usage['total_tokens']),
    outputTokenDetails: reasoningTokens === undefined ? undefined : { reasoningTokens },
    costs:
      amount === undefined
        ? undefined
        : [
            {
              currency: 'USD',
              amount,
              providerReportedRequestCount: requestCount,
              computedRequestCount: 0,
            },
          ],
    requestCount,
    estimatedRequestCount: requestCount,
    unpricedRequestCount: amount === undefined ? requestCount : 0,
  }
}

function timesOf(metrics: unknown): MessageStats {
  if (!isRecord(metrics)) return {}
  return {
    timeFirstTokenMs: figure(metrics['time_first_token_millsec']),
    timeCompletionMs: figure(metrics['time_completion_millsec']),
    timeThinkingMs: figure(metrics['time_thinking_millsec']),
  }
}

const figure = (value: unknown): number | undefined =>
  typeof value === 'number' && Number.isFinite(value) && value >= 0 ? value : undefined

/** Some services have reported fractions; the records of usage take whole tokens. */
function count(value: unknown): number | undefined {
  const known = figure(value)
  return known === undefined ? undefined : Math.round(known)
}

/** One call of the model, and one for each round of tools after which the answer went on. */
export function estimateLegacyRequestCount(blocks: readonly { type?: unknown }[]): number {
  let requests = 1
  let hasOpenTools = false
  for (const { type } of blocks) {
    if (type === 'tool') hasOpenTools = true
    else if (hasOpenTools && isWrittenByModel(type)) {
      requests += 1
      hasOpenTools = false
    }
  }
  return requests
}

/** After calls of tools, such a block says that the model was asked again. */
export const isWrittenByModel = (type: unknown): boolean => WRITTEN.has(type)

const WRITTEN: ReadonlySet<unknown> = new Set(['main_text', 'thinking', 'code', 'translation', 'compact'])
