import type { AmazonBedrockProvider } from '@ai-sdk/amazon-bedrock'
import type { GoogleVertexProvider } from '@ai-sdk/google-vertex'
import type { GoogleVertexAnthropicProvider } from '@ai-sdk/google-vertex/anthropic'
import type { ProviderV4 } from '@ai-sdk/provider'

import type { ProviderSettings } from '../providerSettings'
import { createAuthClient } from '../vertex/VertexAiService'
import { ProviderExtension, type ToolFactories, withTools } from './ProviderExtension'

export const BedrockExtension = new ProviderExtension<AmazonBedrockProvider>({
  name: 'bedrock',
  create: async (settings) => (await import('@ai-sdk/amazon-bedrock')).createAmazonBedrock(settings),
})

interface VertexConfig {
  baseURL: string
  headers(): Promise<Record<string, string>>
  fetch?: typeof globalThis.fetch
}

interface GoogleTools {
  googleSearch(config: object): object
  urlContext(config: object): object
}

export const searchWithGoogle: ToolFactories<{ tools: GoogleTools } & ProviderV4> = {
  'web-search':
    ({ tools }) =>
    (config) =>
      withTools({ google_search: tools.googleSearch(config) }),
  'url-context':
    ({ tools }) =>
    (config) =>
      withTools({ url_context: tools.urlContext(config) }),
}

export const VertexExtension = new ProviderExtension<GoogleVertexProvider>({
  name: 'google-vertex',
  toolFactories: searchWithGoogle,
  async create(settings) {
    const [{ createGoogleVertex }, { createImagenModel, isImagenModel }] = await Promise.all([
      import('@ai-sdk/google-vertex'),
      import('../images/serviceModels'),
    ])
    const provider = createGoogleVertex(await withGoogleAuth(settings))
    const { imageModel: createGeminiModel } = provider
    const imageModel = (modelId: string) => {
      const model = createGeminiModel(modelId)
      if (!isImagenModel(modelId)) return model
      // The SDK knows where the service is and how to sign in there, and refuses these models alone.
      const { config } = model as unknown as { config: VertexConfig }
      const fetch = async (input: string | URL | Request, init?: RequestInit) =>
        (config.fetch ?? globalThis.fetch)(input, {
          ...init,
          headers: { ...(await config.headers()), ...(init?.headers as Record<string, string>) },
        })
      return createImagenModel(modelId, { name: 'vertex', baseURL: config.baseURL, fetch })
    }
    return Object.assign(provider, { imageModel })
  },
})

export const VertexAnthropicExtension = new ProviderExtension<GoogleVertexAnthropicProvider>({
  name: 'google-vertex-anthropic',
  toolFactories: {
    'web-search':
      ({ tools }) =>
      (config) =>
        withTools({ web_search: tools.webSearch_20250305(config) }),
  },
  create: async (settings) =>
    (await import('@ai-sdk/google-vertex/anthropic')).createGoogleVertexAnthropic(
      await withGoogleAuth(settings),
    ),
})

/** Open models that Google hosts. */
export const VertexMaasExtension = new ProviderExtension({
  name: 'google-vertex-maas',
  create: async (settings) =>
    (await import('@ai-sdk/google-vertex/maas')).createGoogleVertexMaas(await withGoogleAuth(settings)),
})

async function withGoogleAuth({ googleCredentials, project = '', ...settings }: ProviderSettings) {
  if (!googleCredentials) return { project, ...settings }
  const { clientEmail = '', privateKey = '' } = googleCredentials
  const authClient = await createAuthClient(project, clientEmail, privateKey)
  return { project, ...settings, googleAuthOptions: { authClient } }
}
