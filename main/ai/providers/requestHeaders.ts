import type { Provider } from '@shared/data/provider'
import { KnownError } from '@shared/errors/failureKinds'

import { PROGRAM_NAME } from '../../core/program'
import { getExtraHeaders } from './endpoints'
import { PROVIDER_USER_AGENT_HEADER, resolveUserAgent } from './fetch/customFetch'

type Headers = Record<string, string>

/** Services show their users which program spent their money. */
export const defaultAppHeaders = (): Headers => ({ 'X-Title': PROGRAM_NAME })

/** What goes with every request to a provider; the user's own headers win. */
export function getRequestHeaders(
  provider: Parameters<typeof getExtraHeaders>[0],
  defaults = defaultAppHeaders(),
): Headers {
  const headers = mergeHeaders(defaults, getExtraHeaders(provider))
  const userAgent = resolveUserAgent(headers)
  return userAgent === null ? headers : { ...headers, [PROVIDER_USER_AGENT_HEADER]: userAgent }
}

/** For model lists and whatever else takes an OpenAI-like key. */
export const defaultHeaders = (provider: Provider, apiKey: string): Headers =>
  getRequestHeaders(provider, {
    ...defaultAppHeaders(),
    ...(apiKey && { Authorization: `Bearer ${apiKey}` }),
  })

/**
 * A pasted key may hold a line break or a character that only looks like a letter. No header can carry it, and the
 * error that says so repeats the key.
 */
export function requireSendable(apiKey: string): string {
  if (/^[\x20-\x7e]*$/.test(apiKey)) return apiKey
  throw new KnownError('provider_key_unsendable', 'The API key holds a character that no header can carry')
}

/** Later ones win, whatever the case of their letters. */
export function mergeHeaders(...sets: Headers[]): Headers {
  const merged = new Map<string, [string, string]>()
  for (const [name, value] of sets.flatMap((headers) => Object.entries(headers)))
    merged.set(name.toLowerCase(), [name, value])
  return Object.fromEntries(merged.values())
}
