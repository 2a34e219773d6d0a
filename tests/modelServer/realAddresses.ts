import { readFileSync } from 'node:fs'

interface Preset {
  id: string
  endpointConfigs?: Record<string, { baseUrl?: string }>
}

const registry = new URL('../../resources/provider-registry/providers.json', import.meta.url)
const { providers } = JSON.parse(readFileSync(registry, 'utf8')) as { providers: Preset[] }
/** Everybody has an own address there. */
export const AZURE = 'https://mine.openai.azure.com'

const servicesByHost = new Map([
  ['api.github.com', 'copilot'],
  [new URL(AZURE).host, 'azure-openai'],
  ...providers.flatMap(({ id, endpointConfigs = {} }) =>
    Object.values(endpointConfigs).flatMap(({ baseUrl }) =>
      baseUrl ? [[new URL(baseUrl).host, id] as const] : [],
    ),
  ),
])

/**
 * What goes to the address of a service that the program knows reaches the stand-in at this address, which plays that
 * service. Returns the function that ends it.
 */
export function answerForServices(standIn: string): () => void {
  const usual = globalThis.fetch
  globalThis.fetch = (input, init) => {
    const url = new URL(input instanceof Request ? input.url : input)
    const service = servicesByHost.get(url.host)
    return usual(service ? `${standIn}/playing/${service}${url.pathname}${url.search}` : input, init)
  }
  return () => {
    globalThis.fetch = usual
  }
}
