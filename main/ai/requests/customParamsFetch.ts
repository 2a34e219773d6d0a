import type { FetchFunction } from '@ai-sdk/provider-utils'
import { isRecord } from '@shared/utils/isRecord'

import { parseJSON } from '@shared/utils/parseJson'

const CUSTOM_PARAMS_FETCH_CACHE_SIZE = 32

/** Equal parameters give the same function: by it, providers of the SDK are found again. Last used last. */
const wrappers = new WeakMap<FetchFunction, Map<string, FetchFunction>>()

/** Adds parameters to every JSON body that goes out, for services whose SDK drops what it doesn't know. */
export function createCustomParamsFetch(
  innerFetch: FetchFunction,
  customParams: Record<string, unknown>,
): FetchFunction {
  if (Object.keys(customParams).length === 0) return innerFetch
  const key = JSON.stringify(customParams)
  const known = wrappers.get(innerFetch) ?? new Map<string, FetchFunction>()
  wrappers.set(innerFetch, known)
  const wrapper = known.get(key) ?? addParams(innerFetch, JSON.parse(key) as Record<string, unknown>)
  known.delete(key)
  if (known.size >= CUSTOM_PARAMS_FETCH_CACHE_SIZE) known.delete(known.keys().next().value!)
  known.set(key, wrapper)
  return wrapper
}

const addParams =
  (innerFetch: FetchFunction, params: Record<string, unknown>): FetchFunction =>
  (input, init) => {
    if (init?.method?.toUpperCase() !== 'POST' || typeof init.body !== 'string')
      return innerFetch(input, init)
    const body = parseJSON(init.body)
    if (!isRecord(body)) return innerFetch(input, init)
    return innerFetch(input, { ...init, body: JSON.stringify({ ...params, ...body }) })
  }
