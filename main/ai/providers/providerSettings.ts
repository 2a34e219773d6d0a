import type { FetchFunction } from '@ai-sdk/provider-utils'
import type { EndpointType } from '@shared/data/model'

/** What an extension makes a provider from. Each kind of provider reads its own part of it. */
export interface ProviderSettings {
  baseURL?: string
  apiKey?: string
  headers?: Record<string, string>
  fetch?: FetchFunction
  /** Prefixes the labels of the models, and names the provider options that an OpenAI-compatible call reads. */
  name?: string
  includeUsage?: boolean
  /** Whether the service takes instructions as "developer", and content in parts. */
  developerRole?: boolean
  arrayContent?: boolean

  /** Gateways that speak several wire APIs. */
  endpointType?: GatewayEndpointType
  anthropicBaseURL?: string
  geminiBaseURL?: string
  /** Where the other APIs of the provider are. */
  endpointBaseURLs?: Partial<Record<EndpointType, string>>

  /** Azure */
  apiVersion?: string
  useDeploymentBasedUrls?: boolean

  /** Amazon Bedrock */
  region?: string
  accessKeyId?: string
  secretAccessKey?: string

  /** Vertex AI */
  project?: string
  location?: string
  googleCredentials?: Record<string, string>
}

/** How the gateways call the wire APIs. */
export type GatewayEndpointType =
  | 'anthropic'
  | 'gemini'
  | 'openai'
  | 'openai-response'
  | 'jina-rerank'
  | 'embedding'

/** Everything the SDK needs to address one model. */
export interface SdkConfig {
  /** An id of the extension registry, not the id of a provider record. */
  providerId: string
  /** The path of a host that was typed with one and ends in "#"; else empty. */
  endpoint: string
  providerSettings: ProviderSettings
  /** Under which name the call's provider options go. */
  providerOptionsKey: string
  /** As the service knows the model. */
  modelId: string
}

/** Which wire API a call uses, and where. */
export interface ResolvedEndpoint {
  endpointType?: EndpointType
  baseUrl: string
  providerOptionsKey?: string
}
