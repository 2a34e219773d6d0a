import { randomBytes } from 'node:crypto'
import type { IncomingMessage, ServerResponse } from 'node:http'

import { refuse } from '../server/sendFile'
import type { GuestOptions, ProxyRoute } from '../types'
import { tellHost } from './guestScript'
import { fetchPublic } from './publicNetwork'

/** The scripts have an origin of their own, which is nobody's, and nothing that pages can ask people for. */
const SANDBOX = 'sandbox allow-scripts'
const INLINE = "'unsafe-inline' 'unsafe-eval'"
const NO_WAY_OUT = ["frame-src 'none'", "object-src 'none'", "form-action 'none'", "base-uri 'none'"]
/** What the page brings with it, and nothing else. */
const WITHOUT_NETWORK = [
  "default-src 'none'",
  `script-src ${INLINE}`,
  "style-src 'unsafe-inline'",
  'img-src data: blob:',
  'media-src data: blob:',
  'font-src data:',
]
/** No "ws:": nothing tells which frame a WebSocket comes from, so nobody could judge where it leads. */
const WITH_NETWORK = [`default-src http: https: data: blob: ${INLINE}`]

/** What may stand before a page's first element. */
const PREAMBLE = /^\uFEFF?(?:\s*(?:<!--[^]*?-->|<!doctype[^>]*>|<\?[^>]*>))*/i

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
    const policy = [
      SANDBOX,
      `frame-ancestors ${origin}`,
      ...(guest.options.mayRequest ? WITH_NETWORK : WITHOUT_NETWORK),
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
    response.write(`${preamble}<script>(${String(tellHost)})()</script>`)
    await guest.watched.promise
    response.end(html.slice(preamble.length))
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
      else if (wanted === null) await servePage(guest, response)
      else if (!guest.options.mayRequest?.(wanted)) refuse(response, 403)
      else await fetchPublic(request, response, new URL(wanted), route)
    },
  }
}
