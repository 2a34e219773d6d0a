import {
  createJsonErrorResponseHandler,
  createJsonResponseHandler,
  getFromApi as get,
} from '@ai-sdk/provider-utils'
import { createUniqueModelId, getDefaultGroupName, isUsableModelId, type Model } from '@shared/data/model'
import {
  formatApiHost,
  isVerbatim,
  type Provider,
  routeToEndpoint,
  withoutEndpointPath,
} from '@shared/data/provider'
import { z } from 'zod'

import { providerService } from '../../../data/provider/ProviderService'
import { hideKeys } from '../../core/hideKeys'
import { getBaseUrl, missingAddress } from '../endpoints'
import { customFetch } from '../fetch/customFetch'
import { findReason, refuseFailures } from '../fetch/refusals'
import { defaultHeaders, requireSendable } from '../requestHeaders'

export interface ListOptions {
  throwOnError?: boolean
  /** Tests are less patient. */
  timeoutMs?: number
}

/** Asks one kind of service for its models. */
export interface ModelListFetcher {
  match(provider: Provider): boolean
  fetch(provider: Provider, signal: AbortSignal | undefined, options: ListOptions): Promise<Model[]>
}

// ---- asking ---------------------------------------------------------------------------------------------

interface ListRequest<Body> {
  url: string
  headers: Record<string, string>
  responseSchema: z.ZodType<Body>
  abortSignal?: AbortSignal
}

export async function getFromApi<Body>({ responseSchema, ...request }: ListRequest<Body>): Promise<Body> {
  try {
    const { value } = await get({
      ...request,
      validateUrl: false,
      fetch: refuseFailures(customFetch),
      successfulResponseHandler: createJsonResponseHandler(responseSchema),
      failedResponseHandler: createJsonErrorResponseHandler({
        errorSchema: z.unknown(),
        errorToMessage: (said) => findReason(said) ?? 'Unknown error',
      }),
    })
    return value
  } catch (error) {
    // Services like to repeat the key that they refuse.
    throw hideKeys(error, { headers: request.headers, baseURL: request.url })
  }
}

export const getKey = (provider: Provider): string =>
  requireSendable(providerService.getRotatedApiKey(provider.id))

export const getKeyHeaders = (provider: Provider): Record<string, string> =>
  defaultHeaders(provider, getKey(provider))

/** As the user typed it, without what only calls need. */
export function getHost(provider: Provider): string {
  const baseUrl = getBaseUrl(provider)
  if (!baseUrl.trim()) throw missingAddress(provider)
  return isVerbatim(baseUrl) ? routeToEndpoint(baseUrl).baseURL : withoutEndpointPath(baseUrl)
}

/** With the version that calls go to. */
export const getVersionedHost = (provider: Provider): string =>
  isVerbatim(getBaseUrl(provider)) ? getHost(provider) : formatApiHost(getHost(provider))

export const withoutSuffix = (url: string, ...suffixes: string[]): string => {
  const suffix = suffixes.find((candidate) => url.endsWith(candidate))
  return suffix ? url.slice(0, -suffix.length) : url
}

/**
 * A list that a service keeps at an address of its own. When the user asks another host for the models, that host
 * gets the question as well: the key was given to it.
 */
export const isOwnHost = (provider: Provider, ownUrl: string): boolean => {
  const host = URL.parse(getBaseUrl(provider))?.host
  return !host || host === URL.parse(ownUrl)?.host
}

// ---- answers --------------------------------------------------------------------------------------------

/** What a service says of a model. */
type Extra = Partial<Omit<Model, 'id' | 'providerId' | 'apiModelId' | 'name'>> & { name?: string | null }

export type ListedModel = Extra & { apiModelId: string }

function toModel(apiModelId: string, provider: Provider, { name, ...extra }: Extra = {}): Model {
  const given = Object.entries(extra).filter(([, value]) => value !== undefined)
  return {
    id: createUniqueModelId(provider.id, apiModelId),
    providerId: provider.id,
    apiModelId,
    name: name || apiModelId,
    group: getDefaultGroupName(apiModelId, provider.id),
    capabilities: [],
    supportsStreaming: true,
    isEnabled: true,
    isHidden: false,
    ...Object.fromEntries(given),
  }
}

/** A list of which the odd entries are left out. One without any that can be read is no list of this kind. */
export const listOf = <Entry extends z.ZodType>(entry: Entry) =>
  z.array(z.unknown()).transform((items, context): z.infer<Entry>[] => {
    const results = items.map((item) => entry.safeParse(item))
    const readable = results.flatMap((result) => (result.success ? [result.data] : []))
    if (items.length > 0 && readable.length === 0) context.addIssue(results[0]!.error!.message)
    return readable
  })

/** One entry a model, in the order of the list. An id that can't be stored costs only its own entry. */
export function toModels<Entry>(
  provider: Provider,
  entries: readonly Entry[],
  getKey: (entry: Entry) => string,
  describe: (entry: Entry) => ListedModel,
): Model[] {
  return dedup(entries, getKey).flatMap((entry) => {
    const { apiModelId, ...extra } = describe(entry)
    return isUsableModelId(apiModelId) ? [toModel(apiModelId, provider, extra)] : []
  })
}

/** The first entry of each key. */
function dedup<Entry>(list: readonly Entry[], getKey: (entry: Entry) => string): Entry[] {
  const seen = new Set<string>()
  return list.filter((entry) => {
    const key = getKey(entry)
    const isNew = !seen.has(key)
    seen.add(key)
    return isNew
  })
}
