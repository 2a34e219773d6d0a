import { getRawModelId, type Model } from '@shared/data/model'
import {
  type CredentialReceipt,
  isAwsBedrockProvider,
  isAzureOpenAIProvider,
  isCodexProviderId,
  isGrokCliProviderId,
  isNewApiProvider,
  isOllamaProvider,
  isVertexProvider,
  isZentriAIProvider,
  LOCAL_EMBEDDING_PROVIDER_ID,
  matchesPreset,
  type Provider,
  resolveBaseURL,
} from '@shared/data/provider'

import { providerService } from '../../data/provider/ProviderService'
import { buildAzureConfig, buildBedrockConfig, buildVertexConfig } from './builders/clouds'
import type { BuilderContext, BuiltConfig, BuiltWithCredential } from './builders/context'
import { buildGatewayConfig, buildNewApiConfig, buildZentriinConfig } from './builders/gateways'
import {
  buildOllamaConfig,
  buildOpenAICompatibleConfig,
  buildOwnConfig,
  buildZentriAIConfig,
} from './builders/plain'
import { buildCodexConfig, buildCopilotConfig, buildGrokCliConfig } from './builders/signIns'
import {
  missingAddress,
  resolveAiSdkProviderId,
  resolveEffectiveEndpoint,
  resolveProviderOptionsKey,
} from './endpoints'
import { customFetch } from './fetch/customFetch'
import type { ResolvedEndpoint, SdkConfig } from './providerSettings'
import { requireSendable } from './requestHeaders'

/**
 * Everything the SDK needs to call a model of a provider, and which credential that takes. A provider's keys take
 * turns, so ask anew for every call.
 */
export async function resolveSdkConfig(
  provider: Provider,
  model: Model,
  endpoint: ResolvedEndpoint,
  apiKeyOverride?: string,
): Promise<{ sdkConfig: SdkConfig; credentialReceipt: CredentialReceipt }> {
  const { endpointType } = endpoint
  const { config, credentialReceipt } = await buildConfig(provider, model, endpoint, apiKeyOverride)
  return {
    sdkConfig: {
      ...config,
      providerOptionsKey: resolveProviderOptionsKey(config.providerId, {
        actualProviderId: provider.id,
        endpointType,
        gatewayProviderOptionsKey: endpoint.providerOptionsKey,
      }),
      modelId: getRawModelId(model),
    },
    credentialReceipt,
  }
}

/** Endpoint and configuration in one. */
export async function resolveProviderAiSdkConfig(
  provider: Provider,
  model: Model,
): Promise<{ config: SdkConfig; credentialReceipt: CredentialReceipt }> {
  const endpoint = resolveEffectiveEndpoint(provider, model)
  const { sdkConfig, credentialReceipt } = await resolveSdkConfig(provider, model, endpoint)
  return { config: sdkConfig, credentialReceipt }
}

async function buildConfig(
  provider: Provider,
  model: Model,
  { endpointType, baseUrl }: ResolvedEndpoint,
  apiKeyOverride: string | undefined,
): Promise<BuiltWithCredential> {
  if (provider.id === LOCAL_EMBEDDING_PROVIDER_ID) {
    const config = { providerId: LOCAL_EMBEDDING_PROVIDER_ID, endpoint: '', providerSettings: {} }
    return { config, credentialReceipt: { attribution: 'unknown' } }
  }
  const signIn = SIGN_INS.find(({ serves }) => serves(provider))
  const { value: apiKey, apiKeySelection } = signIn
    ? { value: '', apiKeySelection: { attribution: 'auth', method: 'oauth' } as const }
    : providerService.resolveApiKey(provider.id, apiKeyOverride)
  const { baseURL, endpoint } = resolveBaseURL(baseUrl, provider, endpointType)
  const context: BuilderContext = {
    actualProvider: provider,
    model,
    endpointType,
    aiSdkProviderId: resolveAiSdkProviderId(provider, endpointType),
    endpoint,
    baseConfig: {
      baseURL,
      apiKey: requireSendable(apiKey),
      fetch: customFetch,
      includeUsage: provider.apiFeatures.streamOptions,
      developerRole: provider.apiFeatures.developerRole,
      arrayContent: provider.apiFeatures.arrayContent,
    },
    keyReceipt: apiKeySelection,
  }
  if (isAwsBedrockProvider(provider)) return buildBedrockConfig(context)
  if (isVertexProvider(provider)) {
    return {
      config: buildVertexConfig(context),
      credentialReceipt: { attribution: 'auth', method: 'iam-gcp' },
    }
  }
  if (!signIn && !baseURL) throw missingAddress(provider)
  const build = signIn?.build ?? findBuilder(context)
  return { config: await build(context), credentialReceipt: apiKeySelection }
}

type Build = (context: BuilderContext) => BuiltConfig | Promise<BuiltConfig>

const SIGN_INS: readonly { serves(provider: Provider): boolean; build: Build }[] = [
  { serves: (provider) => matchesPreset(provider, 'copilot'), build: buildCopilotConfig },
  { serves: ({ id }) => isCodexProviderId(id), build: buildCodexConfig },
  { serves: ({ id }) => isGrokCliProviderId(id), build: buildGrokCliConfig },
]

function findBuilder({ actualProvider: provider, aiSdkProviderId }: BuilderContext): Build {
  if (isZentriAIProvider(provider)) return buildZentriAIConfig
  if (isOllamaProvider(provider) || aiSdkProviderId === 'ollama') return buildOllamaConfig
  if (matchesPreset(provider, 'zentriin')) return buildZentriinConfig
  if (isAzureOpenAIProvider(provider)) return buildAzureConfig
  if (isNewApiProvider(provider) || aiSdkProviderId === 'newapi') return buildNewApiConfig
  if (aiSdkProviderId === 'aihubmix' || aiSdkProviderId === 'dmxapi') return buildGatewayConfig
  return aiSdkProviderId === 'openai-compatible' ? buildOpenAICompatibleConfig : buildOwnConfig
}
