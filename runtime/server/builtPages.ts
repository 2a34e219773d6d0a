import { createHash } from 'node:crypto'
import { readFile, stat } from 'node:fs/promises'
import http, { type IncomingMessage, type RequestOptions, type ServerResponse } from 'node:http'
import type { Duplex } from 'node:stream'

import { fileBelow, refuse, sendFile } from './sendFile'

/** What pages may load. Scripts come from the application alone; the rest widens when a page needs it. */
const POLICY: Record<string, string[]> = {
  'default-src': ["'self'"],
  'script-src': ["'self'", "'wasm-unsafe-eval'"],
  // People may write style sheets of their own, which bring in others and fonts.
  'style-src': ["'self'", "'unsafe-inline'", 'http:', 'https:'],
  'font-src': ["'self'", 'data:', 'http:', 'https:'],
  'img-src': ["'self'", 'data:', 'blob:', 'http:', 'https:'],
  'media-src': ["'self'", 'data:', 'blob:', 'http:', 'https:'],
  'connect-src': ["'self'", 'data:', 'blob:'],
  'worker-src': ["'self'", 'blob:'],
  'frame-src': ["'self'", 'data:', 'blob:', 'http:', 'https:'],
  'object-src': ["'none'"],
  'base-uri': ["'self'"],
  'form-action': ["'self'"],
  'frame-ancestors': ["'self'"],
}

/** The build puts a hash of the content into these names, so such a file never changes. */
const HASHED = /\/assets\/[^/]*-[\w-]{8}\.\w+$/

export function createBuiltPages(root: string) {
  const policies = new Map<string, { changed: number; policy: string }>()

  /** Inline scripts that were there when the page was built may run, and no others. */
  async function policyFor(file: string): Promise<string> {
    const { mtimeMs: changed } = await stat(file)
    const known = policies.get(file)
    if (known?.changed === changed) return known.policy
    const inline = [
      ...(await readFile(file, 'utf8')).matchAll(/<script(?![^>]*\bsrc=)[^>]*>([^]*?)<\/script>/g),
    ]
    const hashes = inline.map(([, text]) => `'sha256-${createHash('sha256').update(text!).digest('base64')}'`)
    const rules = { ...POLICY, 'script-src': [...POLICY['script-src']!, ...hashes] }
    const policy = Object.entries(rules)
      .map(([name, sources]) => `${name} ${sources.join(' ')}`)
      .join('; ')
    policies.set(file, { changed, policy })
    return policy
  }

  return async function serve(request: IncomingMessage, response: ServerResponse, url: URL): Promise<void> {
    try {
      const file = fileBelow(root, url)
      if (!file) return refuse(response, 404)
      await sendFile(request, response, file, {
        'Cache-Control': HASHED.test(url.pathname) ? 'public, max-age=31536000, immutable' : 'no-cache',
        'X-Content-Type-Options': 'nosniff',
        ...(file.endsWith('.html') && { 'Content-Security-Policy': await policyFor(file) }),
      })
    } catch {
      refuse(response, 404) // A page that doesn't exist.
    }
  }
}

/** Live pages: everything, its update messages included, comes from the development server. */
export function createLivePages(devServer: string) {
  const { hostname, port, host, origin } = new URL(devServer)
  const options = (request: IncomingMessage, url: URL): RequestOptions => ({
    hostname,
    port,
    method: request.method,
    path: url.pathname + url.search,
    headers: { ...request.headers, host, ...(request.headers.origin && { origin }) },
  })

  return {
    serve(request: IncomingMessage, response: ServerResponse, url: URL): void {
      const onward = http.request(options(request, url), (answer) => {
        response.writeHead(answer.statusCode!, answer.headers)
        answer.pipe(response)
      })
      onward.on('error', (error) => refuse(response, 502, `The development server: ${error.message}`))
      request.pipe(onward)
    },

    upgrade(request: IncomingMessage, socket: Duplex, url: URL): void {
      const onward = http.request(options(request, url))
      onward.on('upgrade', (answer, upstream, firstWords) => {
        const headers = answer.rawHeaders.map((text, index) => text + (index % 2 ? '\r\n' : ': '))
        socket.write(`HTTP/1.1 101 Switching Protocols\r\n${headers.join('')}\r\n`)
        socket.write(firstWords)
        upstream.on('error', () => socket.destroy())
        socket.on('error', () => upstream.destroy())
        upstream.pipe(socket).pipe(upstream)
      })
      onward.on('error', () => socket.destroy())
      onward.end()
    },
  }
}
