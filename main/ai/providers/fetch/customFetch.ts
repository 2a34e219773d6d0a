import type { FetchFunction } from '@ai-sdk/provider-utils'
import { decodePart } from '@shared/utils/addressSecrets'

import { tidyChatCompletions } from './eventStream'
import { refuseFailure } from './refusals'
import { refuseWebPage } from './webPages'

/**
 * Sends the requests of all providers. A service may pass a request on within its own host, never to another one:
 * the keys in the headers were given to the host that the user chose.
 */
export const customFetch: FetchFunction = async (input, init) => {
  const headers = rewriteHeaders(new Headers(init?.headers))
  const isFollowed = (init?.redirect ?? 'follow') === 'follow' && !(input instanceof Request)
  if (!isFollowed) return fetch(input, { ...init, headers })

  let url = takeLogin(new URL(input), headers)
  for (let hops = 0; ; hops += 1) {
    const response = await fetch(url, { ...init, headers, redirect: 'manual' })
    const location = REDIRECTS.has(response.status) && response.headers.get('location')
    if (!location || hops === MAX_HOPS) return readable(response, url)
    await response.body?.cancel()
    const next = new URL(location, url)
    if (!isSameService(url, next)) {
      throw new Error(
        `${url.host} passes requests on to ${next.host}. If you trust that address with your key, enter it instead.`,
      )
    }
    url = next
  }
}

/** `fetch` refuses an address with a login, so that travels as a header, unless a key is there already. */
export function takeLogin(url: URL, headers: Headers): URL {
  const { username, password } = url
  if (!username && !password) return url
  const login = Buffer.from([username, password].map(decodePart).join(':')).toString('base64')
  if (!headers.has('authorization')) headers.set('authorization', `Basic ${login}`)
  url.username = url.password = ''
  return url
}

async function readable(response: Response, url: URL): Promise<Response> {
  const answer = await refuseWebPage(response, url)
  if (!url.pathname.endsWith('/chat/completions')) return answer
  return tidyChatCompletions(await refuseFailure(answer))
}

const REDIRECTS = new Set([301, 302, 303, 307, 308])
const MAX_HOPS = 5

export const isSameService = (from: URL, to: URL) =>
  from.hostname === to.hostname &&
  (from.origin === to.origin || (from.protocol === 'http:' && to.protocol === 'https:'))

// ---- User-Agent -----------------------------------------------------------------------------------------

/** The User-Agent that a call wants. The SDK adds its own name to the ordinary header, which some services refuse. */
export const PROVIDER_USER_AGENT_HEADER = 'x-zentri-user-agent'

type RewriteHeaders = (headers: Headers) => Headers
const keepHeaders: RewriteHeaders = (headers) => headers
let rewriteHeaders = keepHeaders

/** From now on calls leave with the User-Agent they want. Returns the function that ends it. */
export function installProviderUserAgentInterceptor(): () => void {
  rewriteHeaders = useWantedUserAgent
  return () => {
    rewriteHeaders = keepHeaders
  }
}

const useWantedUserAgent: RewriteHeaders = (headers) => {
  const wanted = headers.get(PROVIDER_USER_AGENT_HEADER)
  if (wanted === null) return headers
  headers.delete(PROVIDER_USER_AGENT_HEADER)
  headers.set('User-Agent', wanted)
  return headers
}

export function resolveUserAgent(headers: HeadersInit | undefined): string | null {
  if (headers instanceof Headers) return headers.get('user-agent')
  const pairs = Array.isArray(headers) ? headers : Object.entries(headers ?? {})
  return pairs.findLast(([name]) => name?.toLowerCase() === 'user-agent')?.[1] ?? null
}
