import { lookup } from 'node:dns/promises'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { isIP } from 'node:net'

import { send, withoutHops } from '../server/network'
import { refuse } from '../server/sendFile'
import type { ProxyRoute } from '../types'
import { isPublicAnswer, isPublicHost, plainHost } from './publicAddresses'

/** The other end must not learn more of this browser than the page itself could tell it. */
const PRIVATE_HEADERS = /^(host|cookie|authorization|referer)$/i
/** These would count for the host that the browser believes to talk to, or make it ask the person something. */
const UNWANTED_ANSWERS = /^(set-cookie|www-authenticate|clear-site-data|refresh|location)$/i

/**
 * Fetches for a guest what lies in the public internet. The host is looked up once and the connection goes to that
 * very address, so that no name can lead here first one way and then another.
 */
export async function fetchPublic(
  request: IncomingMessage,
  response: ServerResponse,
  url: URL,
  route: ProxyRoute,
): Promise<void> {
  try {
    const address = await findPublicAddress(url)
    if (!address) return refuse(response, 403)
    const headers = [...without(PRIVATE_HEADERS, withoutHops(request.rawHeaders)), 'Host', url.host]
    const answer = await send(request, response, { url, headers, address }, await route(url.href))
    const answerHeaders = without(UNWANTED_ANSWERS, withoutHops(answer.rawHeaders))
    const { location } = answer.headers
    // The browser would take it as seen from here.
    if (location && URL.canParse(location, url)) answerHeaders.push('Location', new URL(location, url).href)
    response.writeHead(answer.statusCode!, answer.statusMessage, answerHeaders)
    answer.pipe(response)
    answer.on('error', () => response.destroy())
  } catch {
    // Without an answer the browser would try again.
    if (response.headersSent) response.destroy()
    else refuse(response, 502)
  }
}

/** Null for whatever lies elsewhere than in the public internet. */
export async function findPublicAddress({
  protocol,
  hostname,
  username,
  password,
}: URL): Promise<string | null> {
  const host = plainHost(hostname)
  if (!/^https?:$/.test(protocol) || username || password || !isPublicHost(host)) return null
  if (isIP(host)) return host
  const addresses = await lookup(host, { all: true })
  return addresses.every(isPublicAnswer) ? (addresses[0]?.address ?? null) : null
}

const without = (names: RegExp, rawHeaders: string[]): string[] =>
  rawHeaders.filter((_, index) => !names.test(rawHeaders[index - (index % 2)]!))
