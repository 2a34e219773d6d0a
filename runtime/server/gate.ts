import { randomBytes } from 'node:crypto'
import { once } from 'node:events'
import http, { type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { Duplex } from 'node:stream'

import type { WebSocket, WebSocketServer } from 'ws'

import { reportError } from '../errors'
import { createGuestPages, type GuestPages, isGuestHost } from '../guests/guestPages'
import type { ProxyRoute } from '../types'
import { type Addresses, createAddresses, type PagePlaces } from './addresses'
import { createBuiltPages, createLivePages } from './builtPages'
import { PageConnection, type Visitor } from './pageConnection'
import { type Admission, decisions, serveGuarded } from './guarded'
import { createCredential, type Credential, refuseStranger, refuseStrangersTunnel } from './credential'
import { createNetwork } from './network'
import { refuse } from './sendFile'

/** Addresses that begin so ask for a page's token. */
const GUARDED = '/-/'

export interface Gate {
  readonly addresses: Addresses
  readonly guests: GuestPages
  readonly port: number
  readonly credential: Credential
  /** Somebody came without it. */
  onRefused: () => void
  /** The application's own documents wait for this, so that what must run first in a page is there in time. */
  beforeDocument: () => Promise<unknown>
  /** The way to the network has changed. */
  reroute(): void
  /** Lets a page in. Its scripts reach everything guarded below the given address. */
  admit(visitor: Visitor): { guarded: string; connection: PageConnection; dismiss(): void }
  /** Resolves when the last words of all pages that are gone have arrived. */
  whenHeard(): Promise<void>
  close(): void
}

/**
 * The one server of the runtime. It is the browser's forward proxy, and only the browser knows the proxy's
 * credential: whatever arrives without it comes from another program and is refused.
 */
export async function openGate(places: PagePlaces): Promise<Gate> {
  const addresses = createAddresses(places)
  const ownHost = new URL(addresses.origin).hostname
  const credential = createCredential()
  const admissions = new Map<string, Admission>()
  const lastWords = new Set<Promise<void>>()
  let sockets: Promise<WebSocketServer> | undefined
  /** Loads with the first page; sooner, the browser would have to wait for it. */
  const openSockets = () =>
    (sockets ??= import('ws').then((ws) => new ws.WebSocketServer({ noServer: true, maxPayload: 1024 ** 3 })))
  const route: ProxyRoute = (url) => decisions.proxyRoute(url)
  const network = createNetwork(route)
  const guests = createGuestPages(addresses.origin, route)
  const live = places.devServer ? createLivePages(places.devServer) : null
  const servePage = live?.serve ?? createBuiltPages(places.pagesRoot)

  const isOurBrowser = (request: IncomingMessage): boolean => {
    const isProven = credential.fits(request)
    if (!isProven) gate.onRefused()
    return isProven
  }

  /** The token's owner, when one of our own pages asks: a frame of another origin may have read the address. */
  const findAdmission = (request: IncomingMessage, token: string): Admission | undefined => {
    const site = request.headers['sec-fetch-site']
    const { origin } = request.headers
    const isOwnPage = (!site || site === 'same-origin') && (!origin || origin === addresses.origin)
    return isOwnPage ? admissions.get(token) : undefined
  }

  const splitGuarded = (url: URL): [token: string, rest: string] | null => {
    const [, token, rest] = /^\/-\/([^/]*)\/(.*)$/s.exec(url.pathname) ?? []
    return token === undefined ? null : [token, rest!]
  }

  async function serveOwnHost(request: IncomingMessage, response: ServerResponse, url: URL): Promise<void> {
    if (!url.pathname.startsWith(GUARDED)) {
      if (request.headers['sec-fetch-dest'] === 'document') await gate.beforeDocument()
      return servePage(request, response, url)
    }
    // Without a token it is an empty document: the browser loads it to be told the credential.
    if (url.pathname === GUARDED) return void response.writeHead(200, { 'Content-Type': 'text/html' }).end()
    const [token, rest] = splitGuarded(url) ?? ['', '']
    const admission = findAdmission(request, token)
    if (!admission) return refuse(response, 403)
    await serveGuarded(admission, request, response, url, rest)
  }

  const serve = (request: IncomingMessage, response: ServerResponse, url: URL) => {
    const serveHost =
      url.hostname === ownHost ? serveOwnHost : isGuestHost(url.hostname) ? guests.serve : network.forward
    serveHost(request, response, url).catch((error) => {
      // Without the page's token: it would stand in the log.
      reportError(error, `answering ${splitGuarded(url)?.[1] ?? url.pathname}`)
      response.destroy()
    })
  }

  /** In a tunnel the browser names the path alone, and a foreign page may have made up any: "//" is one. */
  const urlInTunnel = ({ url = '' }: IncomingMessage): URL =>
    new URL(`${addresses.origin}/${url.replace(/^\//, '')}`)

  /** What the browser sends to our own host through a tunnel: WebSockets always come that way. */
  const inner = http.createServer((request, response) => serve(request, response, urlInTunnel(request)))
  inner.on('upgrade', (request: IncomingMessage, socket, head) => {
    // From here on the server leaves the socket to us, and an error that nobody hears ends the program.
    socket.on('error', () => socket.destroy())
    const url = urlInTunnel(request)
    const [token, rest] = splitGuarded(url) ?? ['', '']
    if (live && !token) return live.upgrade(request, socket, url)
    const admission = rest === 'messages' && findAdmission(request, token)
    if (!admission) return void socket.end('HTTP/1.1 403 Forbidden\r\nContent-Length: 0\r\n\r\n')
    const accept = (webSocket: WebSocket) => {
      const { searchParams } = url
      admission.connection.accept(
        webSocket,
        searchParams.get('document') ?? '',
        Number(searchParams.get('received')),
      )
    }
    void openSockets().then((server) => server.handleUpgrade(request, socket, head, accept))
  })

  const server = http.createServer((request, response) => {
    if (!isOurBrowser(request)) return refuseStranger(response)
    // The browser names proxied addresses whole; anything else is no proxy traffic.
    if (!URL.canParse(request.url!)) return refuse(response, 400)
    serve(request, response, new URL(request.url!))
  })
  server.on('connect', (request: IncomingMessage, socket: Duplex, head: Buffer) => {
    if (!isOurBrowser(request)) {
      refuseStrangersTunnel(socket)
    } else if (request.url === `${ownHost}:80`) {
      socket.write('HTTP/1.1 200 Connection established\r\n\r\n')
      if (head.length) socket.unshift(head)
      inner.emit('connection', socket)
    } else {
      void network.tunnel(request.url!, socket, head)
    }
  })
  for (const each of [server, inner]) {
    // Long uploads and quiet connections are normal here, and every client is our own.
    each.requestTimeout = 0
    each.keepAliveTimeout = 300_000
  }
  server.listen(0, '127.0.0.1')
  await once(server, 'listening')

  const gate: Gate = {
    onRefused: () => {},
    beforeDocument: () => Promise.resolve(),
    addresses,
    guests,
    port: (server.address() as AddressInfo).port,
    credential,
    reroute() {
      network.reroute().catch((error) => reportError(error, 'leading connections another way'))
    },
    admit(visitor) {
      void openSockets()
      const token = randomBytes(24).toString('base64url')
      const connection = new PageConnection(visitor)
      admissions.set(token, { visitor, connection })
      return {
        guarded: `${addresses.origin}${GUARDED}${token}`,
        connection,
        dismiss() {
          admissions.delete(token)
          const heard = connection.finish().finally(() => lastWords.delete(heard))
          lastWords.add(heard)
        },
      }
    },
    whenHeard: () => Promise.all(lastWords).then(() => {}),
    close() {
      server.close()
      server.closeAllConnections()
      inner.closeAllConnections()
    },
  }
  return gate
}
