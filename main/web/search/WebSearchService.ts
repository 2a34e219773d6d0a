import type { WebSearchCapability, WebSearchProviderId } from '@shared/data/preference'
import {
  DEFAULT_PROVIDER_KEY_BY_CAPABILITY,
  findWebSearchProvider,
  isWebSearchProviderReady,
  normalizeWebSearchCutoffLimit,
  type WebSearchProvider,
} from '@shared/data/webSearch'
import { getErrorMessage } from '@shared/utils/errorMessage'

import { application } from '../../core/application'
import { BaseService, DependsOn, Injectable } from '../../core/lifecycle'
import { loggerService } from '../../core/logger'
import { sanitizeRemoteUrl } from '../remoteFetch'
import { ApiKeyRotationState } from './ApiKeyRotationState'
import { filterWebSearchResponseWithBlacklist, postProcessWebSearchResponse } from './filterResults'
import { normalizeWebSearchKeywords, normalizeWebSearchUrls } from './inputs'
import { isProxyFakeIpError } from './lookupFailure'
import { searchServices } from './searchServices'
import type { WebSearchResponse, WebSearchResult, WebSearchRuntimeConfig } from './types'
import { WebSearchConfigError } from './WebSearchConfigError'

const logger = loggerService.withContext('MainWebSearchService')

interface Request {
  /** Absent: the one that the user has chosen. */
  providerId?: WebSearchProviderId
}
interface Options {
  signal?: AbortSignal
}
type Outcome = PromiseSettledResult<WebSearchResult[]>

/** Searches the web and reads pages, with whichever service the user has set up. */
@Injectable('WebSearchService')
@DependsOn(['PreferenceService'])
export class WebSearchService extends BaseService {
  private readonly apiKeys = new ApiKeyRotationState()

  protected override onInit(): void {
    this.registerDisposable({ dispose: () => this.apiKeys.clear() })
  }

  async searchKeywords(
    { providerId, keywords }: Request & { keywords: readonly string[] },
    options: Options = {},
  ): Promise<WebSearchResponse> {
    const inputs = normalizeWebSearchKeywords(keywords)
    return shape(await this.runCapability('searchKeywords', inputs, providerId, options))
  }

  async fetchUrls(
    request: Request & { urls: readonly string[] },
    options?: Options,
  ): Promise<WebSearchResponse> {
    return shape(await this.fetchUrlsUnprocessed(request, options))
  }

  /** The pages whole, blocked websites too: for what the user has asked to keep. */
  async fetchUrlsUnprocessed(
    { providerId, urls }: Request & { urls: readonly string[] },
    options: Options = {},
  ): Promise<WebSearchResponse> {
    return this.runCapability('fetchUrls', normalizeWebSearchUrls(urls), providerId, options)
  }

  /** Whether a request without a provider could be served. */
  canServe(capability: WebSearchCapability): boolean {
    const id = application.get('PreferenceService').get(DEFAULT_PROVIDER_KEY_BY_CAPABILITY[capability])
    return id !== null && isWebSearchProviderReady(getProviderById(id), capability)
  }

  // ---- one call -----------------------------------------------------------------------------------------

  private async runCapability(
    capability: WebSearchCapability,
    inputs: string[],
    requestedId: WebSearchProviderId | undefined,
    { signal }: Options,
  ): Promise<WebSearchResponse> {
    let providerId = requestedId
    try {
      const provider = getProviderForCapability(requestedId, capability)
      providerId = provider.id
      const config = getRuntimeConfig()
      signal?.throwIfAborted()
      const first = await this.lookUp(provider, capability, inputs, config, signal)
      signal?.throwIfAborted()
      const outcomes =
        capability === 'fetchUrls'
          ? await this.readFailedOnesElsewhere(provider, inputs, first, config, signal)
          : first
      return {
        query: inputs.join(' | '),
        providerId: provider.id,
        capability,
        inputs,
        results: gatherResults(provider.id, capability, inputs, outcomes),
      }
    } catch (error) {
      if (!signal?.aborted) logger.error('Web search failed', { providerId, capability, error })
      throw error
    }
  }

  /** All inputs at once; a failing one doesn't disturb the others. */
  private lookUp(
    provider: WebSearchProvider,
    capability: WebSearchCapability,
    inputs: readonly string[],
    config: WebSearchRuntimeConfig,
    signal?: AbortSignal,
  ): Promise<Outcome[]> {
    const ask = searchServices[provider.id][capability]
    if (!ask) throw new WebSearchConfigError('capability_unsupported', capability, provider.id)
    const takeKey = (required = true) => {
      const key = this.apiKeys.next(provider.id, provider.apiKeys)
      if (!key && required) throw new WebSearchConfigError('api_key_missing', capability, provider.id)
      return key ?? ''
    }
    return Promise.allSettled(
      inputs.map(async (input) => {
        const pages = await ask({ input, provider, capability, config, takeKey, signal })
        return pages.map((page) => ({ ...page, sourceInput: input }))
      }),
    )
  }

  /** The program's own reader and that of Jina stand in for each other. */
  private async readFailedOnesElsewhere(
    primary: WebSearchProvider,
    inputs: readonly string[],
    outcomes: Outcome[],
    config: WebSearchRuntimeConfig,
    signal?: AbortSignal,
  ): Promise<Outcome[]> {
    const otherId = FALLBACK_READERS[primary.id]
    if (!otherId) return outcomes
    const candidates = outcomes.flatMap((outcome, index) => {
      const url =
        outcome.status === 'rejected' ? mayReadElsewhere(primary, inputs[index]!, outcome.reason) : ''
      return url ? [{ index, url, reason: (outcome as PromiseRejectedResult).reason as unknown }] : []
    })
    if (candidates.length === 0) return outcomes

    const other = getProviderForCapability(otherId, 'fetchUrls')
    const urls = candidates.map(({ url }) => url)
    const second = await this.lookUp(other, 'fetchUrls', urls, config, signal)
    signal?.throwIfAborted()

    const merged = [...outcomes]
    candidates.forEach(({ index, reason }, at) => {
      const outcome = second[at]!
      const sourceInput = inputs[index]!
      merged[index] =
        outcome.status === 'fulfilled'
          ? { status: 'fulfilled', value: outcome.value.map((result) => ({ ...result, sourceInput })) }
          : { status: 'rejected', reason: failedTwice([reason, outcome.reason]) }
    })
    const count = second.filter(({ status }) => status === 'fulfilled').length
    const details = { providerId: primary.id, fallbackProviderId: other.id, count }
    if (count > 0) logger.info('Web fetch fallback recovered failed inputs', details)
    const reasons = merged.flatMap((outcome) => (outcome.status === 'rejected' ? [outcome.reason] : []))
    if (reasons.length < merged.length) return merged
    throw failedTwice(
      reasons.flatMap((each) => (each instanceof AggregateError ? (each.errors as unknown[]) : [each])),
    )
  }
}

const FALLBACK_READERS: Partial<Record<WebSearchProviderId, WebSearchProviderId>> = {
  fetch: 'jina',
  jina: 'fetch',
}

/**
 * The address under which another reader may try it. What the guard has refused stays here, since an address of the
 * user's own network would tell an outside service of it; only proxies that answer every name with a made-up address
 * look the same without being that.
 */
function mayReadElsewhere(primary: WebSearchProvider, url: string, reason: unknown): string | undefined {
  if (primary.id !== 'fetch') return url
  const message = getErrorMessage(reason)
  if (message.startsWith('Unsafe remote url') && !isProxyFakeIpError(message)) return undefined
  try {
    return sanitizeRemoteUrl(url)
  } catch {
    return undefined // It is refused for the same reason again.
  }
}

const failedTwice = (errors: unknown[]) =>
  new AggregateError(errors, 'Web fetch failed after fallback', { cause: errors[0] })

function gatherResults(
  providerId: WebSearchProviderId,
  capability: WebSearchCapability,
  inputs: readonly string[],
  outcomes: readonly Outcome[],
): WebSearchResult[] {
  outcomes.forEach((outcome, index) => {
    if (outcome.status === 'fulfilled') return
    const error = getErrorMessage(outcome.reason)
    logger.warn('Partial web search input failed', { providerId, capability, input: inputs[index], error })
  })
  const answered = outcomes.filter((outcome) => outcome.status === 'fulfilled')
  const [first] = outcomes
  if (answered.length === 0 && first?.status === 'rejected') throw first.reason
  return answered.flatMap(({ value }) => value)
}

function shape(response: WebSearchResponse): WebSearchResponse {
  const config = getRuntimeConfig()
  const allowed = filterWebSearchResponseWithBlacklist(response, config.excludeDomains)
  return postProcessWebSearchResponse(allowed, config)
}

// ---- what the user has set up ---------------------------------------------------------------------------

function getProviderForCapability(
  requestedId: WebSearchProviderId | undefined,
  capability: WebSearchCapability,
): WebSearchProvider {
  const preferences = application.get('PreferenceService')
  const id = requestedId ?? preferences.get(DEFAULT_PROVIDER_KEY_BY_CAPABILITY[capability])
  if (!id) throw new WebSearchConfigError('provider_not_configured', capability)
  const provider = getProviderById(id)
  if (provider.capabilities.some(({ feature }) => feature === capability)) return provider
  throw new WebSearchConfigError('capability_unsupported', capability, id)
}

function getProviderById(id: WebSearchProviderId): WebSearchProvider {
  const overrides = application.get('PreferenceService').get('chat.web_search.provider_overrides')
  const provider = findWebSearchProvider(id, overrides)
  if (!provider) throw new Error(`There is no web search provider ${id}`)
  return provider
}

function getRuntimeConfig(): WebSearchRuntimeConfig {
  const preferences = application.get('PreferenceService')
  return {
    maxResults: Math.max(1, Math.round(preferences.get('chat.web_search.max_results'))),
    excludeDomains: preferences.get('chat.web_search.exclude_domains'),
    compression: {
      method: preferences.get('chat.web_search.compression.method'),
      cutoffLimit: normalizeWebSearchCutoffLimit(preferences.get('chat.web_search.compression.cutoff_limit')),
    },
  }
}
