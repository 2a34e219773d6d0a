import type { WebSearchCapability, WebSearchProviderId } from '@shared/data/preference'
import type { WebSearchProvider } from '@shared/data/webSearch'

export interface WebSearchResult {
  title: string
  /** Snippet, summary or the text of the page, often as Markdown. */
  content: string
  /** May be empty. */
  url: string
  /** The words or the address that led to it. */
  sourceInput: string
}

export interface WebSearchResponse {
  query: string
  providerId: WebSearchProviderId
  capability: WebSearchCapability
  inputs: string[]
  results: WebSearchResult[]
}

export interface WebSearchRuntimeConfig {
  maxResults: number
  /** As the user has written them. */
  excludeDomains: readonly string[]
  compression: { method: 'none' | 'cutoff'; cutoffLimit: number }
}

export type FoundPage = Omit<WebSearchResult, 'sourceInput'>

/** One input of one request on its way to a service. */
export interface LookupCall {
  input: string
  provider: WebSearchProvider
  capability: WebSearchCapability
  config: WebSearchRuntimeConfig
  /** Fails without a key, unless the service can do without. */
  takeKey(required?: boolean): string
  signal?: AbortSignal
}

/** Asks a service about one input. */
export type Lookup = (call: LookupCall) => Promise<FoundPage[]>
