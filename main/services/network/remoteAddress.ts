import { lookup } from 'node:dns/promises'

import { isPublicAddress, isPublicHost } from '@runtime'

/** Which addresses of the outside may be asked; see `web/remoteFetch.ts`, which also looks where they lead. */

/** The address in its normal spelling. It may be a private one where the user has configured that host. */
export function sanitizeRemoteUrl(text: string, configuredApiHost?: string): string {
  const url = parseRemoteUrl(text)
  if (!hasMatchingConfiguredOrigin(url, configuredApiHost)) refuseBlockedHost(url)
  return url.href
}

/** For downloads by other means than `fetchRemote`: also refuses names that lead into this computer or its network. */
export async function refuseLocalAddress(text: string): Promise<void> {
  const { hostname } = new URL(sanitizeRemoteUrl(text))
  // Behind a proxy names may be unknown here; then the proxy decides.
  const answers = await lookup(hostname.replace(/^\[(.*)\]$/, '$1'), { all: true }).catch(() => [])
  if (answers.every(({ address }) => isPublicAddress(address))) return
  throw new Error(`Unsafe remote url: DNS resolved to local or private address (${hostname})`)
}

export function parseRemoteUrl(text: string): URL {
  const url = URL.parse(text)
  if (!url || !/^https?:$/.test(url.protocol)) throw new Error(`Invalid remote url: ${text}`)
  if (url.username || url.password) throw new Error('Unsafe remote url: credentials are not allowed')
  return url
}

export function refuseBlockedHost({ hostname }: URL): void {
  if (isPublicHost(hostname)) return
  throw new Error(`Unsafe remote url: local or private addresses are not allowed (${hostname})`)
}

export function hasMatchingConfiguredOrigin(url: URL, configuredApiHost = ''): boolean {
  const configured = URL.parse(configuredApiHost)
  if (!configured || configured.username || configured.password) return false
  const isSameHost =
    configured.hostname === url.hostname || [configured, url].every(({ hostname }) => isLoopback(hostname))
  // Ports that go without saying are empty on both sides.
  return isSameHost && configured.protocol === url.protocol && configured.port === url.port
}

const isLoopback = (hostname: string): boolean => /^(.+\.)?localhost\.?$|^127\.|^\[::1\]$/.test(hostname)
