/** Headers whose values are masked when a request to a model service is recorded. */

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

const HIDDEN = '***'

export function redactHeaders(headers: Record<string, unknown>): Record<string, unknown> {
  return Object.fromEntries(
    Object.entries(headers).map(([name, value]) => [
      name,
      SENSITIVE_HEADERS.has(name.toLowerCase()) ? HIDDEN : value,
    ]),
  )
}
