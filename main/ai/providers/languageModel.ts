import type { LanguageModelV4 } from '@ai-sdk/provider'

import { extensionRegistry } from './extensions/core'
import type { SdkConfig } from './providerSettings'

/** The callable model that a configuration describes, without the plugins of a chat. */
export async function createLanguageModel(config: SdkConfig): Promise<LanguageModelV4> {
  const { providerId, providerSettings, modelId } = config
  const provider = await extensionRegistry.createProvider(providerId, providerSettings)
  const resolveModel = extensionRegistry.getModelResolver(providerId)
  return resolveModel ? resolveModel(provider, modelId) : provider.languageModel(modelId)
}
