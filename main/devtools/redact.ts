import { isSecretPart, SECRET_NAME } from '@shared/utils/addressSecrets'
import { hideSecrets } from '@shared/utils/hideSecrets'

/** Stands for every secret. */
const MARKER = 'REDACTED'

/** Logins, parameters with a telling name, and keys wherever they stand, also in the path. */
export function redactUrl(text: string): string {
  const url = URL.parse(text)
  if (!url) return text
  if (url.username) url.username = MARKER
  if (url.password) url.password = MARKER
  url.pathname = url.pathname
    .split('/')
    .map((part) => (isSecretPart(part) ? MARKER : part))
    .join('/')
  redactParameters(url.searchParams)
  return url.href
}

function redactParameters(parameters: URLSearchParams): void {
  for (const [name, value] of Array.from(parameters))
    if (SECRET_NAME.test(name) || isSecretPart(value)) parameters.set(name, MARKER)
}

export function redactHeaders(
  headers: Iterable<[string, string | number | readonly string[] | undefined]>,
): Record<string, string> | undefined {
  const shown: Record<string, string> = {}
  for (const [name, value] of headers) {
    if (value === undefined) continue
    const text = typeof value === 'object' ? value.join(', ') : String(value)
    shown[name] = SECRET_NAME.test(name) ? MARKER : hideSecrets(text)
  }
  return Object.keys(shown).length > 0 ? shown : undefined
}

/** Nothing when the text should be JSON and isn't whole: then nobody knows what in it is a secret. */
export function redactBody(text: string, contentType = ''): string | undefined {
  if (/json/i.test(contentType) || /^\s*[[{]/.test(text)) {
    try {
      return JSON.stringify(redactValue(JSON.parse(text)))
    } catch {
      return undefined
    }
  }
  if (/x-www-form-urlencoded/i.test(contentType)) {
    const parameters = new URLSearchParams(text)
    redactParameters(parameters)
    return parameters.toString()
  }
  return hideSecrets(text)
}

function redactValue(value: unknown): unknown {
  if (typeof value === 'string') return hideSecrets(value)
  if (Array.isArray(value)) return value.map(redactValue)
  if (typeof value !== 'object' || value === null) return value
  const entries = Object.entries(value)
  return Object.fromEntries(
    entries.map(([name, inner]) => [name, SECRET_NAME.test(name) ? MARKER : redactValue(inner)]),
  )
}
