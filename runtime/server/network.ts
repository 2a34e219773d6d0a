import http, { type IncomingMessage, type RequestOptions, type ServerResponse } from 'node:http'
import type { Agent } from 'node:https'
import { isIP } from 'node:net'
import type { Duplex } from 'node:stream'
import tls from 'node:tls'

import type { ProxyRoute } from '../types'
import { refuse } from './sendFile'
import { bare, connectThrough, connectToProxy, proxyAuthorization } from './tunnel'
import { findPlace, isOnPublicWeb, noteOutside, type Place, wasOutside } from './whereabouts'

/** Most starts need none, and all would wait for it. */
const loadHttps = () => process.getBuiltinModule('node:https')

/** They speak of one connection and not of the message. */
const HOP_HEADERS =
  /^(connection|keep-alive|proxy-authenticate|proxy-authorization|proxy-connection|te|trailer|transfer-encoding|upgrade)$/i

const agent = new http.Agent({ keepAlive: true })
let secureAgent: Agent | undefined

/** What is asked for, and where that lies. */
interface Errand {
  url: URL
  headers: string[]
  /** The connection goes to this very address, whatever the name in `url` leads to by now. */
  address?: string
  lookup?: Place['lookup']
}

/** The address at which to look for a host; null refuses the request. */
export type Locate = (url: URL) => Promise<string | null>

/** There the browser asks for parts of its own, although it was told not to; no page goes there. */
const BROWSERS_HOME = 'update.googleapis.com'

/** What the pages load from elsewhere: the browser's forward proxy. Each request asks anew for its way on. */
export function createNetwork(route: ProxyRoute, locate?: Locate) {
  const tunnels = new Set<{ address: string; way: string; client: Duplex }>()

  /** Null: nobody may go there. */
  async function find(url: URL, way: string): Promise<Place | null> {
    if (url.hostname === BROWSERS_HOME) return null
    if (!locate) return findPlace(url.hostname, way)
    const host = await locate(url)
    return host === null ? null : { host, isPublic: true }
  }

  async function forward(request: IncomingMessage, response: ServerResponse, url: URL): Promise<void> {
    try {
      const way = await route(url.href)
      const place = await find(url, way)
      if (!place || (!place.isPublic && (await isStranger(request, url, route)))) return refuse(response, 403)
      if (place.lookup) noteOutside(url.hostname)
      const errand = {
        url,
        headers: withoutHops(request.rawHeaders),
        address: place.host,
        lookup: place.lookup,
      }
      const upstream = await send(request, response, errand, way)
      response.writeHead(upstream.statusCode!, upstream.statusMessage, withoutHops(upstream.rawHeaders))
      upstream.pipe(response)
      upstream.on('error', () => response.destroy())
    } catch {
      response.destroy() // To the page it is as if the host itself were out of reach.
    }
  }

  async function tunnel(target: string, client: Duplex, head: Buffer): Promise<void> {
    client.on('error', () => client.destroy())
    try {
      const url = new URL(`https://${target}`)
      const port = Number(url.port) || 443
      const address = port === 80 ? `http://${url.hostname}` : url.href
      const way = await route(address)
      const own = { address, way, client }
      tunnels.add(own)
      client.on('close', () => tunnels.delete(own))
      const place = await find(new URL(address), way)
      if (!place) return void client.end('HTTP/1.1 403 Forbidden\r\nContent-Length: 0\r\n\r\n')
      const upstream = await connectThrough(way, place.host, port, place.lookup)
      if (client.destroyed) return void upstream.destroy()
      upstream.on('error', () => client.destroy())
      upstream.on('close', () => client.destroy())
      client.on('close', () => upstream.destroy())
      client.write('HTTP/1.1 200 Connection established\r\n\r\n')
      upstream.write(head)
      upstream.pipe(client)
      if (place.isPublic) return void client.pipe(upstream)
      client.once('data', (first: Buffer) => {
        client.pause()
        const isRefused = isCall(first) || isFromPublicWeb(first, route)
        Promise.resolve(isRefused).then(
          (refused) => {
            if (refused) return void client.destroy()
            upstream.write(first)
            client.pipe(upstream)
          },
          () => client.destroy(),
        )
      })
    } catch {
      client.end('HTTP/1.1 502 Bad Gateway\r\nContent-Length: 0\r\n\r\n')
    }
  }

  /** Tunnels last: those that lead another way than a new one would end here, and the browser opens new ones. */
  async function reroute(): Promise<void> {
    for (const { address, way, client } of tunnels) {
      if ((await route(address)) !== way) client.destroy()
    }
  }

  return { forward, tunnel, reroute }
}

/** Pages without an origin count as well: nobody knows whose they are. */
async function isOfPublicWeb(origin: string, route: ProxyRoute): Promise<boolean> {
  const url = URL.parse(origin)
  return !url?.hostname || isOnPublicWeb(url, await route(url.href))
}

/** A WebSocket of a public site has no business in the own network, and the browser lets it in behind a proxy. */
async function isFromPublicWeb(request: Buffer, route: ProxyRoute): Promise<boolean> {
  const [, origin] = /^origin: *(\S+)/im.exec(request.toString('latin1')) ?? []
  return origin !== undefined && isOfPublicWeb(origin, route)
}

/** One doesn't say whose it is, and carries what a page likes. */
const isCall = (first: Buffer): boolean => first.subarray(0, 12).includes(CALL_COOKIE)
const CALL_COOKIE = Buffer.from('2112a442', 'hex')

/**
 * The same for what scripts ask of this computer. Whoever shows a page decides that sooner, but not about requests of
 * workers whose page is just going, nor about those of windows.
 */
async function isStranger(
  { headers }: IncomingMessage,
  { hostname }: URL,
  route: ProxyRoute,
): Promise<boolean> {
  if (wasOutside(hostname)) return true
  const asker = headers.origin ?? headers.referer
  const site = headers['sec-fetch-site']
  // The browser says this only of what it trusts, as it does this computer.
  if (site === undefined)
    return asker !== undefined && !headers['upgrade-insecure-requests'] && isOfPublicWeb(asker, route)
  const isCall = headers['sec-fetch-dest'] === 'empty' && site === 'cross-site'
  return isCall && isOfPublicWeb(asker ?? '', route)
}

/** Passes a request on, for the answer of the other end. */
export async function send(
  request: IncomingMessage,
  response: ServerResponse,
  { url, headers, address = bare(url.hostname), lookup }: Errand,
  route: string,
): Promise<IncomingMessage> {
  const isSecure = url.protocol === 'https:'
  const client = isSecure ? loadHttps() : http
  const servername = isIP(bare(url.hostname)) ? '' : url.hostname
  const port = Number(url.port) || (isSecure ? 443 : 80)
  const options: RequestOptions = { method: request.method, path: url.pathname + url.search, headers }
  if (route === 'direct') {
    const pool = isSecure ? (secureAgent ??= new (loadHttps().Agent)({ keepAlive: true })) : agent
    Object.assign(options, { agent: pool, host: address, port, servername, lookup })
  } else if (/^https?:/.test(route) && !isSecure) {
    // Many proxies tunnel to port 443 only, and want plain requests whole.
    const proxy = new URL(route)
    const socket = await connectToProxy(proxy)
    const authorization = proxyAuthorization(proxy)
    if (authorization) headers.push('Proxy-Authorization', authorization)
    const place = new URL(url)
    place.hostname = isIP(address) === 6 ? `[${address}]` : address
    Object.assign(options, { createConnection: () => socket, path: place.href })
  } else {
    const socket = await connectThrough(route, address, port)
    const createConnection = () => (isSecure ? tls.connect({ socket, host: address, servername }) : socket)
    Object.assign(options, { createConnection })
  }
  return new Promise((resolve, reject) => {
    const onward = client.request({ ...options, setHost: false }, resolve)
    onward.on('error', reject)
    // The page may have given up at any time until here, and may at any time until it has the whole answer.
    const follow = () => response.writableFinished || onward.destroy()
    if (response.destroyed) follow()
    else response.on('close', follow)
    request.pipe(onward)
  })
}

export function withoutHops(rawHeaders: string[]): string[] {
  return rawHeaders.filter((_, index) => !HOP_HEADERS.test(rawHeaders[index - (index % 2)]!))
}
