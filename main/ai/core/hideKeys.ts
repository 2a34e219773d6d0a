import { secretsInAddresses } from '@shared/utils/addressSecrets'
import { hiderOf, isAnyWord } from '@shared/utils/secretValues'

import type { ProviderSettings } from '../providers/providerSettings'

/** They say what is sent or who sends it. The value of any other header may be somebody's key. */
const PLAIN_HEADER =
  /^(?:accept|content-|user-agent|x-zentri-user-agent|x-title|http-referer|referer|origin|anthropic-|openai-beta)/i
const SCHEME = /^(?:bearer|basic|token|key|apikey) /i

/**
 * Services like to repeat the key that they refuse. This takes the secrets of a call out of its error, in place: the
 * same error goes to the log, to the window and into the stored message.
 */
export function hideKeys<Value>(error: Value, settings: ProviderSettings = {}): Value {
  const {
    apiKey,
    accessKeyId,
    secretAccessKey,
    googleCredentials = {},
    headers = {},
    baseURL = '',
  } = settings
  const secrets = [
    apiKey,
    accessKeyId,
    secretAccessKey,
    ...secretsInAddresses(baseURL),
    ...Object.entries(googleCredentials).flatMap(([name, value]) => (/key/i.test(name) ? value : [])),
    ...Object.entries(headers).flatMap(([name, value]) =>
      PLAIN_HEADER.test(name) ? [] : [value, value.replace(SCHEME, '')],
    ),
  ]
    .filter((secret) => secret !== undefined)
    .filter((secret) => secret !== apiKey || !isAnyWord(secret))
  if (secrets.length) hideIn(error, hiderOf(secrets), new Set())
  return error
}

function hideIn(value: unknown, hide: (text: string) => string, seen: Set<unknown>): void {
  if (typeof value !== 'object' || value === null || seen.has(value)) return
  seen.add(value)
  const record = value as Record<string, unknown>
  // Message and stack of an error are its own, but don't show themselves.
  for (const name of Object.getOwnPropertyNames(record)) {
    // The conversation with its pictures: long, and no place for a key.
    if (name === 'requestBodyValues') continue
    const member = record[name]
    if (typeof member !== 'string') hideIn(member, hide, seen)
    else {
      const shown = hide(member)
      if (shown !== member) Reflect.set(record, name, shown)
    }
  }
}
