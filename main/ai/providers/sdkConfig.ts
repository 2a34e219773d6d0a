import { type EndpointType, getRawModelId, type Model } from '@shared/data/model'
import { type CredentialReceipt, formatApiHost, type Provider } from '@shared/data/provider'

import { providerService } from '../../data/services/ProviderService'
import {
  getExtraHeaders,
  resolveAiSdkProviderId,
  resolveEffectiveEndpoint,
  resolveProviderOptionsKey,
  routeToEndpoint,
} from './endpoints'
import type { ResolvedEndpoint, SdkConfig } from './providerSettings'

/**
 * Everything the SDK needs to call a model of a provider, and which key it uses. The keys of a provider take
 * turns, so ask anew for every call.
 */
export async function resolveSdkConfig(
  provider: Provider,
  model: Model,
  endpoint: ResolvedEndpoint,
  apiKeyOverride?: string,
): Promise<{ sdkConfig: SdkConfig; credentialReceipt: CredentialReceipt }> {
  const { endpointType } = endpoint
  const { value: apiKey, apiKeySelection } = providerService.resolveApiKey(provider.id, apiKeyOverride)
  const { baseURL, endpoint: path } = routeToEndpoint(formatApiHost(endpoint.baseUrl))
  const providerId = resolveAiSdkProviderId(provider, endpointType)
  return {
    sdkConfig: {
      providerId,
      endpoint: path,
      providerSettings: { baseURL, apiKey, name: provider.id, headers: getExtraHeaders(provider) },
      providerOptionsKey: resolveProviderOptionsKey(providerId, {
        actualProviderId: provider.id,
        endpointType,
        gatewayProviderOptionsKey: endpoint.providerOptionsKey,
      }),
      modelId: resolveWireModelId(model, endpointType),
    },
    credentialReceipt: apiKeySelection,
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

export const providerToAiSdkConfig = async (provider: Provider, model: Model): Promise<SdkConfig> =>
  (await resolveProviderAiSdkConfig(provider, model)).config

/** The model's id as its service knows it. */
export const resolveWireModelId = (
  model: Pick<Model, 'id' | 'apiModelId'>,
  _endpointType?: EndpointType,
): string => getRawModelId(model)
