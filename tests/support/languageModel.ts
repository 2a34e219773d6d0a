import type { LanguageModelV4 } from '@ai-sdk/provider'
import type { Model } from '@shared/data/model'
import type { Provider } from '@shared/data/provider'

import { extensionRegistry } from '@main/ai/providers/extensions/core'
import type { SdkConfig } from '@main/ai/providers/providerSettings'
import { resolveProviderAiSdkConfig } from '@main/ai/providers/sdkConfig'

export const providerToAiSdkConfig = async (provider: Provider, model: Model): Promise<SdkConfig> =>
  (await resolveProviderAiSdkConfig(provider, model)).config

/** The callable model that a configuration describes, without the plugins of a chat. */
export async function createLanguageModel(config: SdkConfig): Promise<LanguageModelV4> {
  const { providerId, providerSettings, modelId } = config
  const provider = await extensionRegistry.createProvider(providerId, providerSettings)
  const resolveModel = extensionRegistry.getModelResolver(providerId)
  return resolveModel ? resolveModel(provider, modelId) : provider.languageModel(modelId)
}
