import type { LanguageModelV4Middleware } from '@ai-sdk/provider'
import { simulateStreamingMiddleware } from 'ai'

import type { Assistant } from '@shared/data/assistant'
import { ENDPOINT_TYPE, type EndpointType, getLowerBaseModelName, type Model } from '@shared/data/model'
import { matchesPreset, type Provider, type SystemProviderId } from '@shared/data/provider'

import { normalizeToolSchemas } from '../providers/request/toolSchemas'
import type { RequestCapabilities } from './capabilities'
import { createOpenrouterReasoningMiddleware, foundSourcesMiddleware } from './middlewares/corrections'
import { createDeepseekDsmlParserMiddleware } from './middlewares/dsmlToolCalls'
import { createHistoryMiddleware } from './middlewares/earlierAnswers'
import { streamedOnlyMiddleware } from './middlewares/streamedOnly'
import { createNoThinkMiddleware, createQwenThinkingMiddleware } from './middlewares/thinkingSwitch'
import { transformAnthropicCacheParams } from './promptCaching'
import type { ReasoningInvocation } from './reasoning'

/** Servers that run Qwen models as they are: nothing but the text reaches the model. */
const PLAIN_SERVERS = ['lmstudio', 'gpustack', 'nvidia'] as const

/** Models that think answer there in pieces alone. */
const STREAMING_SERVICES = ['dashscope', 'modelscope'] as const

/** The corrections that this model needs on this service; the first one sees a call first. */
export function chooseMiddlewares({
  provider,
  model,
  assistant,
  endpointType,
  baseURL,
  capabilities,
  reasoning: { selection = 'default' },
}: {
  provider: Provider
  model: Model
  assistant?: Assistant
  endpointType?: EndpointType
  baseURL?: string
  capabilities: RequestCapabilities
  reasoning: ReasoningInvocation
}): LanguageModelV4Middleware[] {
  const name = getLowerBaseModelName(model.apiModelId)
  // The hybrid ones; later editions either think or don't.
  const isQwen3 = /^qwen3(?!.*(?:instruct|thinking|coder|embedding|rerank))/.test(name)
  const isOneOf = (presets: readonly SystemProviderId[]) =>
    presets.some((preset) => matchesPreset(provider, preset))
  const isPlain = isOneOf(PLAIN_SERVERS)
  const maySearch =
    capabilities.enableWebSearch ||
    capabilities.webSearchPluginConfig !== undefined ||
    /sonar|search/.test(name)
  const isCompatible = endpointType === ENDPOINT_TYPE.OPENAI_CHAT_COMPLETIONS
  return [
    !(capabilities.streamOutput && model.supportsStreaming) &&
      (simulateStreamingMiddleware() as LanguageModelV4Middleware),
    isQwen3 && matchesPreset(provider, 'ovms') && selection === 'none' && createNoThinkMiddleware(),
    isQwen3 && isPlain && selection !== 'default' && createQwenThinkingMiddleware(selection !== 'none'),
    matchesPreset(provider, 'openrouter') && createOpenrouterReasoningMiddleware(),
    isCompatible && maySearch && foundSourcesMiddleware,
    createHistoryMiddleware({ provider, model, isCompatible, baseURL }),
    name.startsWith('deepseek') && isCompatible && createDeepseekDsmlParserMiddleware(),
    endpointType === ENDPOINT_TYPE.ANTHROPIC_MESSAGES && cacheMiddleware(provider, assistant),
    isCompatible && isOneOf(STREAMING_SERVICES) && streamedOnlyMiddleware,
    toolSchemaMiddleware({ isForKimi: name.includes('kimi') }),
  ].filter((middleware) => middleware !== false)
}

const cacheMiddleware = (provider: Provider, assistant?: Assistant): LanguageModelV4Middleware => ({
  specificationVersion: 'v4',
  transformParams: async ({ params }) => transformAnthropicCacheParams(params, provider, assistant),
})

const toolSchemaMiddleware = (flavour: { isForKimi: boolean }): LanguageModelV4Middleware => ({
  specificationVersion: 'v4',
  transformParams: async ({ params }) => normalizeToolSchemas(params, flavour),
})
