/** A proxy server in the form that connections to it need. */
export type ProxyEndpoint =
  | {
      kind: 'http'
      url: string
      /** Scheme and host alone, for people to read. */
      displayOrigin: string
    }
  | {
      kind: 'socks'
      version: 4 | 5
      host: string
      port: number
      userId?: string
      password?: string
      displayOrigin: string
    }

/** Nothing for an empty text; an error for an address that is no proxy of ours. */
export function normalizeProxyEndpoint(text: string): ProxyEndpoint | undefined {
  if (!text.trim()) return undefined
  const url = URL.parse(text.trim())
  // The error of `new URL` would repeat the address, and with it a password.
  if (!url) throw new TypeError('Invalid URL')
  const displayOrigin = `${url.protocol}//${url.host}`
  if (url.protocol === 'http:' || url.protocol === 'https:')
    return { kind: 'http', url: url.href, displayOrigin }
  if (!/^socks[45]?:$/.test(url.protocol)) throw new Error(`Unsupported proxy protocol: ${url.protocol}`)
  const port = Number(url.port)
  if (!port) throw new Error('SOCKS proxy URL must include a valid port')
  return {
    kind: 'socks',
    version: url.protocol === 'socks4:' ? 4 : 5,
    host: url.hostname.replace(/^\[(.*)\]$/, '$1'),
    port,
    ...(url.username && { userId: decodeURIComponent(url.username) }),
    ...(url.password && { password: decodeURIComponent(url.password) }),
    displayOrigin,
  }
}

/** The scheme without its colon. */
export function getProxyProtocol(text: string | undefined): string | undefined {
  const url = text ? URL.parse(text) : null
  return url ? url.protocol.slice(0, -1).toLowerCase() : undefined
}

export const isSocksProxyProtocol = (protocol: string | undefined): boolean =>
  protocol?.startsWith('socks') ?? false
