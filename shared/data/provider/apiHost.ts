const API_VERSION = /\/v\d+(?:alpha|beta)?\d*(?=\/|$)/i

/**
 * The address of an API: the host with its version. A host that ends in "#" is used as it is.
 *
 *     formatApiHost('https://api.openai.com/')   → 'https://api.openai.com/v1'
 */
export function formatApiHost(host: string, supportApiVersion = true, apiVersion = 'v1'): string {
  const trimmed = host.trim().replace(/\/$/, '')
  if (!trimmed) return ''
  if (trimmed.endsWith('#') || !supportApiVersion || API_VERSION.test(trimmed))
    return trimmed.replace(/#$/, '')
  return `${trimmed}/${apiVersion}`
}

/** Address of Ollama's own API, which ends in "/api", whichever of its addresses the user entered. */
export function formatOllamaApiHost(host: string): string {
  const server = ['/', '/chat', '/v1', '/api'].reduce(
    (rest, suffix) => (rest.endsWith(suffix) ? rest.slice(0, -suffix.length) : rest),
    host.trim(),
  )
  return formatApiHost(`${server}/api`, false)
}
