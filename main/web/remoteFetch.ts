import { lookup } from 'node:dns/promises'
import http, { type IncomingMessage } from 'node:http'
import { isIP, type Socket } from 'node:net'
import tls from 'node:tls'

import { isPublicAddress, pageServer } from '@runtime'
import { SECRET_NAME } from '@shared/utils/addressSecrets'

import { raceWithAbort } from '@shared/utils/raceWithAbort'
import { parseRemoteUrl, refuseBlockedHost } from '../services/network/remoteAddress'

export { hasMatchingConfiguredOrigin, sanitizeRemoteUrl } from '../services/network/remoteAddress'

/**
 * The one guard for addresses that come from models, tools, messages and pages: they lead to the public web and
 * nowhere else. `sanitizeRemoteUrl` looks at the address alone, for callers that fetch by other means;
 * `fetchRemoteText` also looks up where a name leads, and goes there and not elsewhere.
 */

export interface RemoteFetchOptions {
  headers?: HeadersInit
  signal?: AbortSignal
  /** For the whole fetch, redirects included. */
  timeoutMs?: number
  maxBytes?: number
  maxRedirects?: number
  /** What kind of content is wanted; anything else isn't read. */
  expects?: RegExp
}

export interface RemoteContent {
  bytes: Buffer<ArrayBuffer>
  /** As the server calls it: "text/html; charset=utf-8". */
  type: string
}

/** More was coming than the caller wants. */
export class RemoteContentTooLargeError extends Error {}

/** How the world is reached. */
export interface RemoteNetwork {
  lookup(host: string): Promise<{ address: string; family: number }[]>
  connect(url: URL, address: string): Promise<Socket>
}

interface Hop {
  headers: Headers
  signal: AbortSignal
  maxBytes: number
  expects?: RegExp
  network: RemoteNetwork
}

const MAX_BYTES = 1024 ** 2
/** For pages, which move now and then. Each address on the way is looked at. */
export const MAX_REDIRECTS = 5
const REDIRECT_STATUS_CODES: ReadonlySet<number> = new Set([301, 302, 303, 307, 308])

const world: RemoteNetwork = {
  lookup: (host) => lookup(host, { all: true }),
  connect: (url, address) => pageServer.connect(url, address),
}

export const fetchRemoteText = async (
  text: string,
  options?: RemoteFetchOptions,
  network = world,
): Promise<string> => readText(await fetchRemote(text, options, network))

/** In the encoding that its server names, else the page itself; many are older than UTF-8. */
export function readText({ bytes, type }: RemoteContent): string {
  const declared = CHARSET.exec(type) ?? META_CHARSET.exec(bytes.toString('latin1', 0, META_WITHIN))
  return decoderOf(declared?.[1]).decode(bytes)
}

const CHARSET = /charset\s*=\s*["']?([\w:-]+)/i
const META_CHARSET = /<meta\s[^>]*charset\s*=\s*["']?([\w:-]+)/i
const META_WITHIN = 4096

function decoderOf(encoding = 'utf-8'): TextDecoder {
  try {
    return new TextDecoder(encoding)
  } catch {
    return new TextDecoder() // One that nobody knows.
  }
}

export async function fetchRemote(
  text: string,
  { headers, signal, timeoutMs, maxBytes = MAX_BYTES, maxRedirects = 0, expects }: RemoteFetchOptions = {},
  network = world,
): Promise<RemoteContent> {
  if (!Number.isSafeInteger(maxRedirects) || maxRedirects < 0) {
    throw new Error('maxRedirects must be a non-negative safe integer')
  }
  const signals = [signal, timeoutMs === undefined ? undefined : AbortSignal.timeout(timeoutMs)]
  const hop: Hop = {
    headers: new Headers(headers),
    signal: AbortSignal.any(signals.filter((each) => each !== undefined)),
    maxBytes,
    expects,
    network,
  }
  try {
    return await fetchFromUrl(parseRemoteUrl(text), hop, maxRedirects)
  } catch (error) {
    // What broke when the caller gave up is of no interest.
    throw hop.signal.aborted && hop.signal.reason instanceof Error ? hop.signal.reason : error
  }
}

// ---- which addresses ------------------------------------------------------------------------------------

/** Without the brackets and the dot that addresses may have around it. */
const hostOf = ({ hostname }: URL): string => hostname.replace(/^\[(.*)\]$|\.$/g, '$1')

/** Where the connection goes; a host is not asked twice, since it could answer otherwise the second time. */
async function resolveRemoteFetchAddress(url: URL, { signal, network }: Hop): Promise<string> {
  signal.throwIfAborted()
  refuseBlockedHost(url)
  const host = hostOf(url)
  if (isIP(host)) return host
  const answers = await raceWithAbort(network.lookup(host), signal)
  const blocked = answers.find(({ address }) => !isPublicAddress(address))
  if (blocked) {
    const way = `${host} -> ${blocked.address}`
    throw new Error(`Unsafe remote url: DNS resolved to local or private address (${way})`)
  }
  if (!answers[0]) throw new Error(`Unsafe remote url: DNS returned no addresses (${host})`)
  return answers[0].address
}

// ---- the fetch ------------------------------------------------------------------------------------------

async function fetchFromUrl(url: URL, hop: Hop, redirectsLeft: number): Promise<RemoteContent> {
  const answer = await ask(url, hop)
  const { location } = answer.headers
  const isRedirect = REDIRECT_STATUS_CODES.has(answer.statusCode!)
  if (!isRedirect || !location || redirectsLeft === 0) {
    return readContent(answer, hop).finally(() => answer.destroy())
  }
  answer.destroy()
  const next = URL.parse(location, url)
  if (!next) throw new Error(`Invalid redirect location: ${location}`)
  if (next.origin !== url.origin) {
    for (const name of Array.from(hop.headers.keys())) if (SECRET_NAME.test(name)) hop.headers.delete(name)
  }
  return fetchFromUrl(parseRemoteUrl(next.href), hop, redirectsLeft - 1)
}

async function ask(url: URL, hop: Hop): Promise<IncomingMessage> {
  const { signal, network } = hop
  const address = await resolveRemoteFetchAddress(url, hop)
  const connecting = network.connect(url, address)
  const socket = await raceWithAbort(connecting, signal).catch((error) => {
    connecting.then((late) => late.destroy()).catch(() => {}) // Nobody waits for it any more.
    throw error
  })
  const servername = isIP(hostOf(url)) ? undefined : hostOf(url)
  const line = url.protocol === 'https:' ? tls.connect({ socket, host: address, servername }) : socket
  return new Promise((resolve, reject) => {
    const headers = { ...Object.fromEntries(hop.headers), host: url.host, connection: 'close' }
    const path = url.pathname + url.search
    http
      .request({ createConnection: () => line, path, headers, signal }, resolve)
      .on('error', reject)
      .end()
  })
}

async function readContent(
  answer: IncomingMessage,
  { maxBytes: limit, expects }: Hop,
): Promise<RemoteContent> {
  const status = answer.statusCode!
  if (status < 200 || status > 299) throw new Error(`HTTP error: ${status}`)
  const type = answer.headers['content-type'] ?? ''
  if (expects && !expects.test(type)) throw new Error(`Unexpected content: ${type || 'of no known type'}`)
  const declared = Number(answer.headers['content-length'])
  if (declared > limit) {
    throw new RemoteContentTooLargeError(
      `Remote response too large: ${declared} bytes exceeds ${limit} bytes`,
    )
  }
  const chunks: Buffer[] = []
  let size = 0
  try {
    for await (const chunk of answer as AsyncIterable<Buffer>) {
      size += chunk.length
      if (size > limit) break
      chunks.push(chunk)
    }
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException
    if (code === 'ECONNRESET') throw new Error('Remote response aborted before completion')
    if (code === 'ERR_STREAM_PREMATURE_CLOSE') throw new Error('Remote response closed before completion')
    throw error
  }
  if (size > limit) throw new RemoteContentTooLargeError(`Remote response too large: exceeded ${limit} bytes`)
  return { bytes: Buffer.concat(chunks), type }
}
