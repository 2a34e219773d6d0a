import {
  isAnthropicSupportedProvider,
  isAwsBedrockProvider,
  isAzureOpenAIProvider,
  isOpenAIOptionsProvider,
  isSystemProvider,
  isVertexProvider,
  isZentriAIProvider,
  matchesPreset,
  type Provider,
} from '@shared/data/provider'
import { useMemo } from 'react'
import { useTranslation } from 'react-i18next'

import { getProviderDisplayName, useProvider } from '@renderer/hooks/providers'

/** Which of its options a provider has. */
export function getProviderApiOptionsVisibility(provider: Provider) {
  const showApiFeatureSettings = !isSystemProvider(provider)
  const isSupportAnthropicPromptCache = isAnthropicSupportedProvider(provider)
  return {
    isOpenAIProvider: isOpenAIOptionsProvider(provider),
    isSupportAnthropicPromptCache,
    showApiFeatureSettings,
    hasVisibleApiOptions:
      showApiFeatureSettings || isSupportAnthropicPromptCache || matchesPreset(provider, 'openai'),
  }
}

export type ProviderMeta = ReturnType<typeof getProviderMeta>

/** What the settings of a provider show, and where it has its pages. */
function getProviderMeta(provider: Provider | undefined, language: string) {
  const { official, apiKey, docs, models } = provider?.websites ?? {}
  const is = (test: (provider: Provider) => boolean) => provider !== undefined && test(provider)
  const isDmxapi = is((it) => matchesPreset(it, 'dmxapi'))
  return {
    provider,
    fancyProviderName: getProviderDisplayName(provider),
    officialWebsite: official,
    apiKeyWebsite: apiKey,
    docsWebsite: docs,
    modelsWebsite: models,
    isAzureOpenAI: is(isAzureOpenAIProvider),
    isDmxapi,
    isChineseUser: provider !== undefined && language.startsWith('zh'),
    showApiOptionsButton: is((it) => getProviderApiOptionsVisibility(it).hasVisibleApiOptions),
    // Requests to ZentriAI are signed: the application takes no key for it.
    isApiKeyFieldVisible: is(
      (it) =>
        !isAwsBedrockProvider(it) &&
        !isVertexProvider(it) &&
        !isZentriAIProvider(it) &&
        !matchesPreset(it, 'copilot'),
    ),
    isConnectionFieldVisible: is((it) => !isAwsBedrockProvider(it)) && !isDmxapi,
  }
}

export function useProviderMeta(providerId: string): ProviderMeta {
  const { provider } = useProvider(providerId)
  const { i18n } = useTranslation()
  return useMemo(() => getProviderMeta(provider, i18n.language), [provider, i18n.language])
}

/** Switched on, a provider comes to the top of the list. */
export function useProviderEnable(providerId: string) {
  const { provider, enableProvider, updateProvider } = useProvider(providerId)
  const toggleProviderEnabled = async (isEnabled: boolean): Promise<void> => {
    if (!provider) return
    await (isEnabled ? enableProvider() : updateProvider({ isEnabled: false }))
  }
  return { toggleProviderEnabled }
}
