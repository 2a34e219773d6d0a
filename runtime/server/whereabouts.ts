import { lookup } from 'node:dns/promises'
import { isIP, type LookupFunction } from 'node:net'

import { isPublicAnswer, isPublicHost, plainHost } from '../guests/publicAddresses'
import type { ProxyRoute } from '../types'
import { bare } from './tunnel'

/** Where a host is to be looked for. */
export interface Place {
  host: string
  /** Gives the very addresses that were judged, whatever the name leads to by now. */
  lookup?: LookupFunction
  /** Neither on this computer nor in its network. */
  isPublic: boolean
}

/** For whom only the public web is meant, and no harm is done where the next proxy leads a name home. */
export const findPublicName =
  (route: ProxyRoute) =>
  async (url: URL): Promise<string | null> => {
    const { host, isPublic } = await findPlace(url.hostname, await route(url.href))
    return isPublic ? host : null
  }

/** Hosts whose pages came from the public web. */
const seenOutside = new Set<string>()

/**
 * A name of the public web may lead home as well as any other. Behind the next proxy only that one knows where names
 * lead.
 */
export async function findPlace(hostname: string, way: string): Promise<Place> {
  const host = bare(hostname)
  const isPublic = isPublicHost(hostname)
  if (!isPublic || isIP(host) || way !== 'direct') return { host, isPublic }
  const addresses = await lookup(host, { all: true })
  if (!addresses.every(isPublicAnswer)) return { host: addresses[0]!.address, isPublic: false }
  return {
    host,
    isPublic,
    lookup: (_, { all }, answer) =>
      all ? answer(null, addresses) : answer(null, addresses[0]!.address, addresses[0]!.family),
  }
}

/**
 * The scripts of a page may ask its own host for anything. One that was outside before and leads home now would get them
 * at what is here, so it stays a stranger.
 */
export const noteOutside = (hostname: string): void => void seenOutside.add(plainHost(hostname))
export const wasOutside = (hostname: string): boolean => seenOutside.has(plainHost(hostname))

/** Whether a page belongs to the public web, or what it asks for. Encrypted connections prove by themselves whose they are. */
export async function isOnPublicWeb({ protocol, hostname }: URL, way: string): Promise<boolean> {
  if (!isPublicHost(hostname)) return false
  if (!/^(?:http|ws):$/.test(protocol) || wasOutside(hostname)) return true
  // What can't be found can't be reached either.
  return findPlace(hostname, way).then(
    ({ isPublic }) => isPublic,
    () => true,
  )
}
