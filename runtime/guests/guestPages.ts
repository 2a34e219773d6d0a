import { randomBytes } from 'node:crypto'
import type { IncomingMessage, ServerResponse } from 'node:http'

import { withholdBrowserKeys } from '../browser/browserKeys'
import { decisions } from '../server/guarded'
import { fileBelow, guardContent, refuse, sendFile, typeOf } from '../server/sendFile'
import type { GuestOptions, ProxyRoute } from '../types'
import { lendStorage, tellHost } from './guestScript'
import { fetchPublic } from './publicNetwork'

/** The scripts have an origin of their own, which is nobody's, and nothing that pages can ask people for. */
const SANDBOX = 'sandbox allow-scripts'
const INLINE = "'unsafe-inline' 'unsafe-eval'"
const NO_WAY_OUT = ["frame-src 'none'", "object-src 'none'", "form-action 'none'", "base-uri 'none'"]
/** No "ws:": nothing tells which frame a WebSocket comes from, so nobody could judge where it leads. */
const WITH_NETWORK = [`default-src http: https: data: blob: ${INLINE}`]
/** What the page brings with it, in its text or its folder, and nothing else. */
const withoutNetwork = (files: string) => [
  "default-src 'none'",
  `script-src ${INLINE} ${files}`,
  `style-src 'unsafe-inline' ${files}`,
  `img-src data: blob: ${files}`,
  `media-src data: blob: ${files}`,
  `font-src data: ${files}`,
]
/** Pages without an origin get these only where everybody may have them. */
const ASKS_FOR_ORIGIN = /font|javascript|css/

/** What may stand before a page's first element. To browsers "<!-->" is a whole comment, and "--!>" ends one. */
const PREAMBLE = /^\uFEFF?(?:\s*(?:<!--(?:-?>|[^]*?--!?>)|<!doctype[^>]*>|<\?[^>]*>))*/i

/** Also those that are gone: their last requests may come later. */
export const isGuestHost = (host: string): boolean => /^guest-[0-9a-f]{32}\.localhost$/.test(host)

/** So many pages may wait for their frame; those before them will never be fetched. */
const MOST_WAITING = 100

export interface Guest {
  readonly host: string
  readonly options: Omit<GuestOptions, 'html'>
  /** The only frame that may show it; no other gets an answer. */
  frameId: string
  /** Whatever the frame asks for is judged from now on. */
  readonly watched: PromiseWithResolvers<void>
}

export interface GuestPages {
  /** Answers a guest whose page waits at `http://HOST/` for its frame. */
  add(options: GuestOptions): Guest
  find(host: string): Guest | undefined
  remove(guest: Guest): void
  serve(request: IncomingMessage, response: ServerResponse, url: URL): Promise<void>
}

/** The answers of the server to the frames of guests. Each has a host of its own, and so a process of its own. */
export function createGuestPages(origin: string, route: ProxyRoute): GuestPages {
  const guests = new Map<string, Guest>()
  const waiting = new Map<Guest, string>()

  async function servePage(guest: Guest, response: ServerResponse): Promise<void> {
    const html = waiting.get(guest)
    if (html === undefined || !guest.frameId) return refuse(response, 404)
    waiting.delete(guest)
    const { mayRequest, folder } = guest.options
    const policy = [
      SANDBOX,
      `frame-ancestors ${origin}`,
      ...(mayRequest ? WITH_NETWORK : withoutNetwork(folder ? `http://${guest.host}` : '')),
      ...NO_WAY_OUT,
    ]
    response.writeHead(200, {
      'Content-Type': 'text/html; charset=utf-8',
      'Content-Security-Policy': policy.join('; '),
      'X-Content-Type-Options': 'nosniff',
      'Referrer-Policy': 'no-referrer',
      'Cache-Control': 'no-store',
    })
    const [preamble] = PREAMBLE.exec(html)!
    // The browser makes the frame when the first words are there; the page itself waits until it is watched.
    const scripts = [tellHost, lendStorage, withholdBrowserKeys]
      .map((script) => `(${String(script)})()`)
      .join(';')
    response.write(`${preamble}<script>${scripts}</script>`)
    await guest.watched.promise
    response.end(html.slice(preamble.length))
  }

  async function serveFile(guest: Guest, request: IncomingMessage, response: ServerResponse, url: URL) {
    const { folder } = guest.options
    const file = folder && fileBelow(folder, url)
    if (!file || !(await decisions.mayRead(file))) return refuse(response, 404)
    const type = typeOf(file)
    await sendFile(request, response, file, {
      'Cache-Control': 'no-cache',
      ...guardContent(type),
      ...(ASKS_FOR_ORIGIN.test(type) && { 'Access-Control-Allow-Origin': '*' }),
    })
  }

  return {
    add({ html, ...options }) {
      const host = `guest-${randomBytes(16).toString('hex')}.localhost`
      const guest: Guest = { host, options, frameId: '', watched: Promise.withResolvers() }
      guests.set(host, guest)
      waiting.set(guest, html)
      const [oldest] = waiting.keys()
      if (waiting.size > MOST_WAITING) waiting.delete(oldest!)
      return guest
    },
    find: (host) => guests.get(host),
    remove: ({ host }) => guests.delete(host),
    async serve(request, response, url) {
      const guest = guests.get(url.hostname)
      const wanted = url.searchParams.get('to')
      if (!guest) refuse(response, 404)
      else if (wanted === null && url.pathname === '/') await servePage(guest, response)
      else if (wanted === null) await serveFile(guest, request, response, url)
      else if (!guest.options.mayRequest?.(wanted)) refuse(response, 403)
      else await fetchPublic(request, response, new URL(wanted), route)
    },
  }
}
