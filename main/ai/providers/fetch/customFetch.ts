import type { FetchFunction } from '@ai-sdk/provider-utils'

import { fetchFromService } from '../../../services/network/serviceFetch'
import { sendAmended } from './amendments'
import { tidyChatCompletions, toEventStream } from './eventStream'
import { refuseFailure } from './refusals'
import { refuseWebPage } from './webPages'

/** Sends the requests of all providers. */
export const customFetch: FetchFunction = async (input, init) => {
  const headers = rewriteHeaders(new Headers(init?.headers))
  const isFollowed = (init?.redirect ?? 'follow') === 'follow' && !(input instanceof Request)
  if (!isFollowed) return fetch(input, { ...init, headers })

  const asked = new URL(input)
  const send = (request: RequestInit) => fetchFromService(asked, request)
  const isChat = asked.pathname.endsWith('/chat/completions')
  const isAmendable = isChat || /\/(?:messages|responses)$/.test(asked.pathname)
  const request = { ...init, headers }
  const response = await (isAmendable ? sendAmended(asked, request, send) : send(request))
  const answer = await refuseWebPage(response, new URL(response.url || asked))
  if (!isChat) return answer
  const told = await refuseFailure(answer)
  const isWhole = told.ok && told.headers.get('content-type')?.includes('application/json')
  return tidyChatCompletions(isWhole && wantsEvents(init) ? await toEventStream(told) : told)
}

const wantsEvents = (init?: RequestInit) =>
  typeof init?.body === 'string' && init.body.includes('"stream":true')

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
