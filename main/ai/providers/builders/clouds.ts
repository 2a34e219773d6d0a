import { ENDPOINT_TYPE, getRawModelId } from '@shared/data/model'
import { formatAzureBaseURL } from '@shared/data/provider'

import { providerService } from '../../../data/provider/ProviderService'
import { formatPrivateKey, normalizeVertexCredentials } from '../privateKeys'
import type { ProviderSettings } from '../providerSettings'
import { getRequestHeaders } from '../requestHeaders'
import { isVertexMaasModelId } from '../vertex/publisherModels'
import { type BuilderContext, type BuiltConfig, type BuiltWithCredential, built } from './context'

/** Amazon, Google and Microsoft: accounts, regions and deployments. */

export function buildBedrockConfig(context: BuilderContext): BuiltWithCredential {
  const { actualProvider, baseConfig, keyReceipt } = context
  const auth = providerService.getAuthConfig(actualProvider.id)
  const place: ProviderSettings = {
    baseURL: baseConfig.baseURL || undefined,
    region: (auth && 'region' in auth && auth.region.trim()) || undefined,
  }
  if (auth?.type !== 'iam-aws') {
    return {
      config: built(context, 'bedrock', { ...place, apiKey: baseConfig.apiKey }),
      credentialReceipt: keyReceipt,
    }
  }
  const { accessKeyId, secretAccessKey } = auth
  return {
    config: built(context, 'bedrock', {
      ...place,
      ...(accessKeyId && { accessKeyId }),
      ...(secretAccessKey && { secretAccessKey }),
    }),
    credentialReceipt: { attribution: 'auth', method: 'iam-aws' },
  }
}

export function buildVertexConfig(context: BuilderContext): BuiltConfig {
  const { actualProvider, baseConfig, model, aiSdkProviderId } = context
  const auth = providerService.getAuthConfig(actualProvider.id)
  if (auth?.type !== 'iam-gcp') throw new Error('VertexAI requires iam-gcp auth configuration.')
  const { project, location, credentials } = auth
  const settings: ProviderSettings = {
    project,
    location,
    ...(credentials && { googleCredentials: toGoogleCredentials(credentials) }),
  }
  const { baseURL } = baseConfig
  const modelId = getRawModelId(model)
  const isAnthropic = aiSdkProviderId === 'google-vertex-anthropic' || modelId.startsWith('claude')
  if (!isAnthropic && isVertexMaasModelId(modelId)) {
    return built(context, 'google-vertex-maas', {
      ...settings,
      ...(baseURL && { baseURL }),
      headers: getRequestHeaders(actualProvider),
      fetch: baseConfig.fetch,
    })
  }
  const path = isAnthropic ? '/publishers/anthropic/models' : '/publishers/google'
  return built(context, isAnthropic ? 'google-vertex-anthropic' : 'google-vertex', {
    ...settings,
    ...(baseURL && { baseURL: baseURL + path }),
  })
}

function toGoogleCredentials(credentials: Record<string, string>): Record<string, string> {
  const { privateKey = '', clientEmail } = normalizeVertexCredentials(credentials)
  return { ...credentials, ...(clientEmail && { clientEmail }), privateKey: formatPrivateKey(privateKey) }
}

export function buildAzureConfig(context: BuilderContext): BuiltConfig {
  const { actualProvider, baseConfig, model, endpointType, aiSdkProviderId } = context
  const headers = getRequestHeaders(actualProvider)
  const isAnthropic =
    getRawModelId(model).startsWith('claude') || endpointType === ENDPOINT_TYPE.ANTHROPIC_MESSAGES
  if (isAnthropic) {
    return built(context, 'azure-anthropic', {
      ...baseConfig,
      baseURL: formatAzureBaseURL(baseConfig.baseURL, true),
      headers,
    })
  }
  const apiVersion = actualProvider.settings.apiVersion?.trim()
  const isResponses = aiSdkProviderId === 'azure-responses'
  const useDeploymentBasedUrls = !!apiVersion && !isResponses && !isNewest(apiVersion)
  const baseURL = formatAzureBaseURL(baseConfig.baseURL, false)
  return built(context, isResponses ? 'azure-responses' : 'azure', {
    ...baseConfig,
    // The SDK adds the version to Microsoft's own hosts alone.
    baseURL: useDeploymentBasedUrls || !baseURL || isAzureHost(baseURL) ? baseURL : `${baseURL}/v1`,
    headers,
    // The Responses API has no dated versions.
    ...(apiVersion && (useDeploymentBasedUrls || isNewest(apiVersion)) && { apiVersion }),
    ...(useDeploymentBasedUrls && { useDeploymentBasedUrls }),
  })
}

/** Its addresses name no deployment any more. */
const isNewest = (apiVersion: string) => apiVersion === 'v1' || apiVersion === 'preview'

const isAzureHost = (baseURL: string) => /^https?:\/\/[^/]+\.azure\.com(?:[:/]|$)/i.test(baseURL)
