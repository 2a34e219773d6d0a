import { withoutAbsent } from '@shared/utils/withoutAbsent'
import type { ToolSet } from 'ai'

import {
  ENDPOINT_TYPE,
  getRawModelId,
  isOpenAIDeepResearchModel,
  isOpenAIWebSearchChatCompletionOnlyModel,
  type Model,
} from '@shared/data/model'
import {
  isBuiltinWebFetchAvailable,
  matchesPreset,
  type Provider,
  servesResponsesWebSearch,
  type ServerToolKind,
} from '@shared/data/provider'

import { type AiPlugin, definePlugin } from '../core/plugins'
import { extensionRegistry } from '../providers/extensions/core'
import type { ProviderOptions } from './AiRequest'
import { mergeProviderOptions } from './mergeOptions'

/** How a request asks a provider to search the web itself: by a tool of the provider, or by fields of the request. */

interface WebSearchConfig {
  maxResults: number
  excludeDomains: readonly string[]
}

/** The user's wishes in the words of the provider that serves the call. */
export type WebSearchPluginConfig = Record<string, Record<string, unknown>>

const MAX_XAI_DOMAINS = 5

const SERVED_AS: Partial<Record<string, string>> = {
  [ENDPOINT_TYPE.OPENAI_RESPONSES]: 'openai',
  [ENDPOINT_TYPE.OPENAI_CHAT_COMPLETIONS]: 'openai-chat',
  [ENDPOINT_TYPE.ANTHROPIC_MESSAGES]: 'anthropic',
}

export function buildProviderBuiltinWebSearchConfig(
  providerId: string,
  config: WebSearchConfig,
  model: Model | undefined,
  provider: Provider,
  serving?: Record<string, unknown>,
): WebSearchPluginConfig | undefined {
  const { maxResults } = config
  const patterns = mapRegexToPatterns(config.excludeDomains)
  const domains = patterns.length > 0 ? patterns : undefined
  const searchContextSize =
    model && isOpenAIDeepResearchModel(model) ? 'medium' : mapMaxResultToOpenAIContextSize(maxResults)

  switch (providerId) {
    case 'moonshot':
      return { moonshot: serving ?? {} }
    case 'openai':
    case 'azure-responses':
      if (matchesPreset(provider, 'doubao') || matchesPreset(provider, 'deepseek')) return { openai: {} }
      if (matchesPreset(provider, 'dashscope') && model) {
        return servesResponsesWebSearch(model) ? { openai: {} } : undefined
      }
      return { openai: { searchContextSize } }
    case 'openai-chat':
      return { 'openai-chat': { searchContextSize } }
    case 'anthropic':
      return { anthropic: withoutAbsent({ maxUses: maxResults, blockedDomains: domains }) }
    case 'xai':
    case 'xai-responses': {
      const excludedDomains = domains?.slice(0, MAX_XAI_DOMAINS)
      const webSearch = withoutAbsent({ enableImageUnderstanding: true, excludedDomains })
      return { 'xai-responses': { webSearch, xSearch: { enableImageUnderstanding: true } } }
    }
    case 'openrouter':
      return { openrouter: withoutAbsent({ maxResults, excludedDomains: domains }) }
    case 'zentriin': {
      const endpoint = model?.endpointTypes?.[0]
      if (!endpoint) return {}
      return buildProviderBuiltinWebSearchConfig(
        SERVED_AS[endpoint] ?? endpoint,
        config,
        model,
        provider,
        serving,
      )
    }
    default:
      return {}
  }
}

const mapMaxResultToOpenAIContextSize = (maxResults: number) =>
  maxResults <= 3 ? 'low' : maxResults <= 10 ? 'medium' : 'high'

/** For services that search when a field of the request says so. */
export function getWebSearchParams(model: Model, provider: Provider): Record<string, unknown> {
  if (matchesPreset(provider, 'zhipu')) {
    return { web_search: { enable: true, search_engine: 'search_pro', search_result: true } }
  }
  if (matchesPreset(provider, 'dashscope')) {
    const isAgent = /qwen3-max|omni|qwen3-vl/.test(getRawModelId(model))
    const strategy = isBuiltinWebFetchAvailable(model, provider) ? 'agent_max' : isAgent ? 'agent' : undefined
    return {
      enable_search: true,
      search_options: withoutAbsent({ forced_search: true, search_strategy: strategy }),
    }
  }
  if (matchesPreset(provider, 'poe')) return { extra_body: { web_search: true } }
  return isOpenAIWebSearchChatCompletionOnlyModel(model) ? { web_search_options: {} } : {}
}

const DOMAIN = /[a-z0-9-]+(?:\.[a-z0-9-]+)+/g

/**
 * The domains that the user's blocked patterns name. What names none, such as "<all_urls>", is left out: services
 * refuse the whole request over it.
 */
export function mapRegexToPatterns(patterns: readonly string[]): string[] {
  const domains = patterns.flatMap((entry) => {
    const text = entry.trim().toLowerCase()
    if (text.length > 1 && text.startsWith('/') && text.endsWith('/')) {
      return text.slice(1, -1).replaceAll('\\.', '.').replaceAll('\\/', '/').match(DOMAIN) ?? []
    }
    const host = text.includes('://') ? text.split('://')[1]!.split('/')[0]! : text
    return text.includes('://') || host.match(DOMAIN)?.[0] === host ? (host.match(DOMAIN) ?? []) : []
  })
  return [...new Set(domains)]
}

/** Adds the provider's own tool to a request. Without one the request goes as it is. */
export const providerToolPlugin = (
  capability: ServerToolKind,
  config: WebSearchPluginConfig = {},
): AiPlugin =>
  definePlugin({
    name: `provider-tool:${capability}`,
    async transformParams(params, { providerId, model }) {
      const label = (model as { provider?: string } | undefined)?.provider
      const found = await extensionRegistry.resolveToolCapability(providerId, capability, label)
      if (!found) return undefined
      // A gateway's wishes stand under the name of the API that it passes the call to.
      const wishes = config[providerId] ?? Object.values(config)[0] ?? {}
      const { tools, providerOptions } = found.factory(found.provider)(wishes)
      return {
        ...(tools && { tools: { ...(params['tools'] as ToolSet | undefined), ...tools } }),
        ...(providerOptions && {
          providerOptions: mergeProviderOptions(
            params['providerOptions'] as ProviderOptions,
            providerOptions,
          ),
        }),
      }
    },
  })
