import { ENDPOINT_TYPE, type EndpointType } from '@shared/data/model'
import { buildEndpointBaseURLs, formatNewApiHost, isVerbatim, resolveBaseURL } from '@shared/data/provider'

import { getBaseUrl } from '../endpoints'
import { dropIdleToolChoice } from '../fetch/bodyRewrites'
import { customFetch } from '../fetch/customFetch'
import { withBody } from '../fetch/jsonBody'
import { createQuorHardenedFetch } from '../fetch/quor'
import type { GatewayEndpointType } from '../providerSettings'
import { getRequestHeaders } from '../requestHeaders'
import { findServiceSetting } from '../../../core/serviceSettings'
import { type BuilderContext, type BuiltConfig, built } from './context'

/** Services that pass one key on to the models of many makers, each over its maker's API. */

const WORDS: Partial<Record<EndpointType, GatewayEndpointType>> = {
  [ENDPOINT_TYPE.ANTHROPIC_MESSAGES]: 'anthropic',
  [ENDPOINT_TYPE.GOOGLE_GENERATE_CONTENT]: 'gemini',
  [ENDPOINT_TYPE.OPENAI_RESPONSES]: 'openai-response',
  [ENDPOINT_TYPE.JINA_RERANK]: 'jina-rerank',
  [ENDPOINT_TYPE.OPENAI_EMBEDDINGS]: 'embedding',
}
const mapZentriinEndpointType = (endpointType?: EndpointType): GatewayEndpointType | undefined =>
  endpointType && (WORDS[endpointType] ?? 'openai')

const zentriinFetch = withBody(customFetch, dropIdleToolChoice)
const quorFetch = createQuorHardenedFetch(zentriinFetch)

export function buildZentriinConfig(context: BuilderContext): BuiltConfig {
  const { actualProvider, baseConfig, endpointType, aiSdkProviderId } = context
  const quorHost = findServiceSetting('QUOR_PROXY_HOST')
  const resolve = (baseUrl: string, type: EndpointType) =>
    resolveBaseURL(baseUrl, actualProvider, type).baseURL
  return built(context, aiSdkProviderId, {
    ...baseConfig,
    endpointType: mapZentriinEndpointType(endpointType),
    anthropicBaseURL: resolve(
      actualProvider.endpointConfigs?.[ENDPOINT_TYPE.ANTHROPIC_MESSAGES]?.baseUrl ?? '',
      ENDPOINT_TYPE.ANTHROPIC_MESSAGES,
    ),
    geminiBaseURL: resolve(
      getBaseUrl(actualProvider, ENDPOINT_TYPE.GOOGLE_GENERATE_CONTENT),
      ENDPOINT_TYPE.GOOGLE_GENERATE_CONTENT,
    ),
    endpointBaseURLs: buildEndpointBaseURLs(actualProvider),
    headers: getRequestHeaders(actualProvider),
    fetch: quorHost && baseConfig.baseURL.includes(quorHost) ? quorFetch : zentriinFetch,
  })
}

export const buildNewApiConfig = (context: BuilderContext): BuiltConfig =>
  built(context, 'newapi', {
    ...context.baseConfig,
    baseURL: formatNewApiBaseURL(context),
    endpointType: mapZentriinEndpointType(context.endpointType),
    headers: getRequestHeaders(context.actualProvider),
  })

/** Services that speak as New API does may come without its preset. */
function formatNewApiBaseURL({ actualProvider, baseConfig, endpointType }: BuilderContext): string {
  const { baseURL } = baseConfig
  return isVerbatim(getBaseUrl(actualProvider, endpointType))
    ? baseURL
    : formatNewApiHost(baseURL, endpointType)
}

/** AiHubMix and DMXAPI: their addresses are those of the endpoint already. */
export const buildGatewayConfig = (context: BuilderContext): BuiltConfig =>
  built(context, context.aiSdkProviderId, {
    ...context.baseConfig,
    endpointType: mapZentriinEndpointType(context.endpointType),
    endpointBaseURLs: buildEndpointBaseURLs(context.actualProvider),
    headers: getRequestHeaders(context.actualProvider),
  })
