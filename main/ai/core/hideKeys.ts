import type { ProviderSettings } from '../providers/providerSettings'

const HIDDEN = '***'
const SECRET_HEADER = /auth|key|token|secret|cookie/i
/** Replacing a shorter one would tear texts apart that have nothing to do with it. */
const MIN_LENGTH = 6

/**
 * Services like to repeat the key that they refuse. This takes the keys of a call out of its error, in place: the
 * same error goes to the log, to the window and into the stored message.
 */
export function hideKeys<Value>(error: Value, settings: ProviderSettings = {}): Value {
  const { apiKey, secretAccessKey, googleCredentials = {}, headers = {} } = settings
  const secretHeaders = Object.entries(headers).filter(([name]) => SECRET_HEADER.test(name))
  const secrets = [
    apiKey,
    secretAccessKey,
    ...Object.entries(googleCredentials).flatMap(([name, value]) => (/key/i.test(name) ? value : [])),
    ...secretHeaders.map(([, value]) => value.replace(/^\w+ /, '')),
  ].filter((secret) => secret && secret.length >= MIN_LENGTH) as string[]
  // An address that an error quotes spells some characters in its own way.
  const spellings = new Set(secrets.flatMap((secret) => [secret, encodeURIComponent(secret)]))
  if (secrets.length) hideIn(error, [...spellings], new Set())
  return error
}

function hideIn(value: unknown, secrets: readonly string[], seen: Set<unknown>): void {
  if (typeof value !== 'object' || value === null || seen.has(value)) return
  seen.add(value)
  const record = value as Record<string, unknown>
  // Message and stack of an error are its own, but don't show themselves.
  for (const name of Object.getOwnPropertyNames(record)) {
    const member = record[name]
    if (typeof member !== 'string') hideIn(member, secrets, seen)
    else if (secrets.some((secret) => member.includes(secret))) {
      Reflect.set(
        record,
        name,
        secrets.reduce((text, secret) => text.replaceAll(secret, HIDDEN), member),
      )
    }
  }
}
