import type { AnthropicProvider } from '@ai-sdk/anthropic'
import type { GoogleProvider } from '@ai-sdk/google'
import type { OpenAIProvider } from '@ai-sdk/openai'

import { ExtensionRegistry } from './ExtensionRegistry'
import { ProviderExtension } from './ProviderExtension'

export const OpenAIExtension = new ProviderExtension<OpenAIProvider>({
  name: 'openai',
  variants: [{ suffix: 'chat', resolveModel: (provider, modelId) => provider.chat(modelId) }],
  create: async (settings) => (await import('@ai-sdk/openai')).createOpenAI(settings),
})

export const OpenAICompatibleExtension = new ProviderExtension({
  name: 'openai-compatible',
  create: async ({ name = 'openai-compatible', baseURL = '', ...settings }) =>
    (await import('@ai-sdk/openai-compatible')).createOpenAICompatible({ name, baseURL, ...settings }),
})

export const AnthropicExtension = new ProviderExtension<AnthropicProvider>({
  name: 'anthropic',
  create: async (settings) => (await import('@ai-sdk/anthropic')).createAnthropic(settings),
})

export const GoogleExtension = new ProviderExtension<GoogleProvider>({
  name: 'google',
  create: async (settings) => (await import('@ai-sdk/google')).createGoogle(settings),
})

export const coreExtensions: readonly ProviderExtension[] = [
  OpenAIExtension,
  OpenAICompatibleExtension,
  AnthropicExtension,
  GoogleExtension,
]

/** Every kind of provider. */
export const allExtensions: readonly ProviderExtension[] = coreExtensions

export const extensionRegistry = new ExtensionRegistry().registerAll(allExtensions)
