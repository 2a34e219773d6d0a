import { decodeIfPossible } from '@shared/utils/decodeIfPossible'

const REDIRECTS = new Set([301, 302, 303, 307, 308])
const MAX_HOPS = 5

/**
 * Asks a service that the user has entered, with its keys. It may pass a request on within its own host, never to another
 * one: `fetch` itself would take along every header but the common ones for logins.
 */
export async function fetchFromService(address: string | URL, init: RequestInit = {}): Promise<Response> {
  const headers = new Headers(init.headers)
  let url = takeLogin(new URL(address), headers)
  for (let hops = 0; ; hops += 1) {
    const response = await fetch(url, { ...init, headers, redirect: 'manual' })
    const location = REDIRECTS.has(response.status) && response.headers.get('location')
    if (!location || hops === MAX_HOPS) return response
    await response.body?.cancel()
    const next = new URL(location, url)
    if (!isSameService(url, next)) {
      throw new Error(
        `${url.host} passes requests on to ${next.host}. If you trust that address with your key, enter it instead.`,
      )
    }
    url = next
  }
}

/** `fetch` refuses an address with a login, so that travels as a header, unless a key is there already. */
export function takeLogin(url: URL, headers: Headers): URL {
  const { username, password } = url
  if (!username && !password) return url
  const login = Buffer.from([username, password].map(decodeIfPossible).join(':')).toString('base64')
  if (!headers.has('authorization')) headers.set('authorization', `Basic ${login}`)
  url.username = url.password = ''
  return url
}

export const isSameService = (from: URL, to: URL) =>
  from.hostname === to.hostname &&
  (from.origin === to.origin || (from.protocol === 'http:' && to.protocol === 'https:'))
