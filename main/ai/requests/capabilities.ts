import type { Assistant } from '@shared/data/assistant'
import {
  isFixedReasoningModel,
  isFunctionCallingModel,
  isSupportedReasoningEffortModel,
  isSupportedThinkingTokenModel,
  type Model,
} from '@shared/data/model'
import { matchesPreset, type Provider, type WebToolRoutes } from '@shared/data/provider'

import { application } from '../../core/application'
import { resolveAiSdkProviderId } from '../providers/endpoints'
import { extensionRegistry } from '../providers/extensions/core'
import { buildProviderBuiltinWebSearchConfig, type WebSearchPluginConfig } from './webSearch'

/** What a request makes use of. */
export interface RequestCapabilities {
  enableReasoning: boolean
  enableGenerateImage: boolean
  isSupportedToolUse: boolean
  streamOutput: boolean
  /** The provider searches the web, asked by fields of the request. */
  enableWebSearch?: boolean
  /** The provider searches the web with a tool of its own, set up like this. */
  webSearchPluginConfig?: WebSearchPluginConfig
}

export function resolveCapabilities(
  model: Model,
  provider: Provider,
  assistant: Assistant | undefined,
  {
    webToolRoutes,
    runtimeProviderId = resolveAiSdkProviderId(provider, model.endpointTypes?.[0]),
    serving,
  }: { webToolRoutes?: WebToolRoutes; runtimeProviderId?: string; serving?: Record<string, unknown> } = {},
): RequestCapabilities {
  const capabilities: RequestCapabilities = {
    enableReasoning:
      isSupportedThinkingTokenModel(model) ||
      isSupportedReasoningEffortModel(model) ||
      isFixedReasoningModel(model),
    enableGenerateImage: false,
    isSupportedToolUse: isFunctionCallingModel(model),
    streamOutput: assistant?.settings.streamOutput !== false,
  }
  if (webToolRoutes?.webSearch !== 'server') return capabilities

  const isGateway = runtimeProviderId === 'gateway' || matchesPreset(provider, 'gateway')
  const servedBy = isGateway ? makerOf(model) : runtimeProviderId
  if (!servedBy || !extensionRegistry.has(servedBy)) return capabilities
  const preferences = application.get('PreferenceService')
  const config = {
    maxResults: preferences.get('chat.web_search.max_results'),
    excludeDomains: preferences.get('chat.web_search.exclude_domains'),
  }
  const webSearchPluginConfig = buildProviderBuiltinWebSearchConfig(
    servedBy,
    config,
    model,
    provider,
    serving,
  )
  return { ...capabilities, ...(webSearchPluginConfig && { webSearchPluginConfig }) }
}

/** The AI gateway names the maker before the model: "anthropic/claude-sonnet-4". */
const makerOf = ({ apiModelId }: Model): string | undefined =>
  /^(anthropic|google|openai|xai)\//.exec(apiModelId)?.[1]
