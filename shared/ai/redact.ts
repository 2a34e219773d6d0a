/** What is never recorded in clear of a request to a model service. */

const SENSITIVE_HEADERS = new Set([
  'authorization',
  'x-api-key',
  'api-key',
  'cookie',
  'set-cookie',
  'x-goog-api-key',
  'openai-organization',
  'openai-project',
  'anthropic-api-key',
  'proxy-authorization',
  'x-amz-security-token',
])
const SENSITIVE_QUERY_KEYS = new Set([
  'key',
  'api_key',
  'api-key',
  'apikey',
  'access_token',
  'token',
  'x-goog-api-key',
])

const HIDDEN = '***'

/** The address without keys and login; one that holds none comes back letter by letter. */
export function redactUrl(text: string): string {
  const url = URL.parse(text)
  if (!url) return text
  const secret = [...url.searchParams.keys()].filter((name) => SENSITIVE_QUERY_KEYS.has(name.toLowerCase()))
  if (!secret.length && !url.username && !url.password) return text
  for (const name of secret) url.searchParams.set(name, HIDDEN)
  url.username = ''
  url.password = ''
  return url.href
}

export function redactHeaders(headers: Record<string, unknown>): Record<string, unknown> {
  return Object.fromEntries(
    Object.entries(headers).map(([name, value]) => [
      name,
      SENSITIVE_HEADERS.has(name.toLowerCase()) ? HIDDEN : value,
    ]),
  )
}
