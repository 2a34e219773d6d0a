import {
  ENDPOINT_TYPE,
  type Model,
  nearestEffortForBudget,
  ReasoningEffortOptionSchema,
  type ThinkingOption,
} from '@shared/data/model'
import type { Provider } from '@shared/data/provider'
import { presentOrNone } from '@shared/utils/withoutAbsent'

import type { PromptStream } from '../ai/stream/turns/promptTurn'
import { resolveEffectiveEndpoint } from '../ai/providers/endpoints'

/**
 * How hard the model is to think. A service that speaks the client's own language hears it in the client's words; for all
 * others it becomes one of the application's efforts.
 */
export type ReasoningWish = Pick<PromptStream, 'reasoningEffort'> & {
  providerOptions?: Record<string, Record<string, unknown>>
}

interface AnthropicThinking {
  type: string
  budget_tokens?: number
}

export function mapAnthropicThinking(
  provider: Provider,
  model: Model,
  thinking: AnthropicThinking | undefined,
  effort: string | undefined,
): ReasoningWish {
  if (resolveEffectiveEndpoint(provider, model).endpointType === ENDPOINT_TYPE.ANTHROPIC_MESSAGES) {
    const { type, budget_tokens: budgetTokens } = thinking ?? {}
    const native = presentOrNone({
      thinking: type === 'enabled' ? { type, budgetTokens } : type && { type },
      effort,
    })
    return native ? { providerOptions: { anthropic: native } } : {}
  }
  if (effort !== undefined) return { reasoningEffort: readEffort(effort) }
  if (!thinking) return {}
  if (thinking.type === 'disabled') return { reasoningEffort: 'none' }
  if (thinking.type !== 'enabled') return { reasoningEffort: 'auto' }
  return { reasoningEffort: effortForBudget(thinking.budget_tokens, model) }
}

const effortForBudget = (budget: number | undefined, model: Model): ThinkingOption =>
  nearestEffortForBudget(budget, model.reasoning?.thinkingTokenLimits) ?? 'high'

interface GeminiThinking {
  thinkingBudget?: number
  thinkingLevel?: string
  includeThoughts?: boolean
}

export function mapGeminiThinking(
  provider: Provider,
  model: Model,
  { thinkingBudget: budget, thinkingLevel, includeThoughts }: GeminiThinking = {},
): ReasoningWish {
  // Google's own programs write "HIGH".
  const level = thinkingLevel?.toLowerCase()
  if (resolveEffectiveEndpoint(provider, model).endpointType === ENDPOINT_TYPE.GOOGLE_GENERATE_CONTENT) {
    const thinkingConfig = presentOrNone({ thinkingBudget: budget, includeThoughts, thinkingLevel: level })
    return thinkingConfig ? { providerOptions: { google: { thinkingConfig } } } : {}
  }
  if (level !== undefined) return { reasoningEffort: readEffort(level) }
  if (budget === 0) return { reasoningEffort: 'none' }
  if (budget !== undefined) {
    return { reasoningEffort: budget < 0 ? 'auto' : effortForBudget(budget, model) }
  }
  if (includeThoughts === undefined) return {}
  return { reasoningEffort: includeThoughts ? 'auto' : 'none' }
}

/** Nothing for a word that the application doesn't know. */
export const readEffort = (effort: string | undefined): ThinkingOption | undefined =>
  ReasoningEffortOptionSchema.safeParse(effort).data
