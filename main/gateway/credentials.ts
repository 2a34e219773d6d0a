import { hash, timingSafeEqual } from 'node:crypto'

import { RequestError } from './errors'

/** The key of a request, wherever its dialect puts it. Blanks are none. */
function findCredential(header: (name: string) => string | undefined): string | undefined {
  const bearer = /^bearer\s+(.*)$/i.exec(header('authorization')?.trim() ?? '')?.[1]
  const places = [header('x-api-key'), bearer, header('x-goog-api-key')]
  return places.map((value) => value?.trim()).find(Boolean)
}

/** Throws when there is no key. */
export function requireCredential(header: (name: string) => string | undefined): string {
  const credential = findCredential(header)
  if (credential === undefined) throw new RequestError('REFUSED', 'Unauthorized: missing credentials', 401)
  return credential
}

export const forbidden = (): RequestError => new RequestError('REFUSED', 'Forbidden')

/** Takes as long wherever the two differ. */
export const isValidToken = (credential: string, key: string): boolean =>
  timingSafeEqual(digest(credential), digest(key))

const digest = (text: string): Buffer => hash('sha256', text, 'buffer')
