import type { AssistantSettings } from '@shared/data/assistant'
import { ENDPOINT_TYPE, type EndpointType, isOpenAIReasoningModel, type Model } from '@shared/data/model'
import { isRecord } from '@shared/utils/isRecord'

/** How much one request may think, say and do. */

type WithSettings = { settings: Partial<AssistantSettings> }

/** Tool calls without an assistant: enough for a lookup or two, never a long run. */
const SDK_DEFAULT_STEP_COUNT = 20
const DEFAULT_MAX_TOOL_CALLS = 100

export function resolveToolCallLimit(assistant?: WithSettings): number {
  if (!assistant) return SDK_DEFAULT_STEP_COUNT
  const { enableMaxToolCalls = true, maxToolCalls } = assistant.settings
  const isUsable =
    enableMaxToolCalls && maxToolCalls !== undefined && maxToolCalls >= 1 && maxToolCalls <= 1000
  return isUsable ? maxToolCalls : DEFAULT_MAX_TOOL_CALLS
}

/** Nothing means: as many as the service gives by itself. */
export function resolveRequestedMaxOutputTokens(
  requested: number | undefined,
  custom: unknown,
  assistant: WithSettings | undefined,
  model: Pick<Model, 'maxOutputTokens'>,
  endpointType?: EndpointType,
): number | undefined {
  if (requested !== undefined) return requested
  if (typeof custom === 'number') return custom
  const { enableMaxTokens = false, maxTokens = 4096 } = assistant?.settings ?? {}
  if (enableMaxTokens) return maxTokens
  // Anthropic refuses requests without a limit.
  return endpointType === ENDPOINT_TYPE.ANTHROPIC_MESSAGES ? model.maxOutputTokens : undefined
}

/** OpenAI's thinking models know the limit under a name of its own in chat completions, and refuse the usual one. */
export function nameOutputLimit(body: Record<string, unknown>): Record<string, unknown> {
  const { max_tokens: limit, ...others } = body
  if (limit === undefined || !isOpenAIReasoningModel({ id: 'any::model', apiModelId: String(body['model']) }))
    return body
  return { max_completion_tokens: limit, ...others }
}

/** What the options of the call ask for counts, even when they turn thinking off. */
export function resolveEffectiveThinkingBudget(
  providerOptions: Record<string, Record<string, unknown>> | undefined,
  namespace: string,
  fallback: number | undefined,
): number | undefined {
  const thinking = providerOptions?.[namespace]?.['thinking']
  if (thinking === undefined) return fallback
  if (!isRecord(thinking) || thinking['type'] !== 'enabled') return undefined
  return typeof thinking['budgetTokens'] === 'number' ? thinking['budgetTokens'] : undefined
}
