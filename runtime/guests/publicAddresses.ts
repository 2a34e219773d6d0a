import { BlockList, isIP } from 'node:net'

/**
 * Which addresses belong to the public internet. What foreign pages, models and links name may lead nowhere else:
 * not to this computer, not to its network, and to none of the addresses with a meaning of their own.
 */
export const BLOCKED_IPV4_RANGES = [
  '0.0.0.0/8', // this network
  '10.0.0.0/8', // private
  '100.64.0.0/10', // behind a provider's own translation
  '127.0.0.0/8', // this computer
  '169.254.0.0/16', // link-local, also where clouds keep their secrets
  '172.16.0.0/12', // private
  '192.0.0.0/24', // protocols
  '192.0.2.0/24', // documentation
  '192.31.196.0/24', // name servers for private addresses
  '192.52.193.0/24', // multicast tunnels
  '192.88.99.0/24', // from version 6 to 4
  '192.168.0.0/16', // private
  '192.175.48.0/24', // name servers for private addresses
  '198.18.0.0/15', // measurements, and what local proxies answer for every name
  '198.51.100.0/24', // documentation
  '203.0.113.0/24', // documentation
  '224.0.0.0/4', // multicast
  '240.0.0.0/4', // reserved, and broadcast
]

/** Whatever lies outside is private, or holds an address of version 4. */
export const PUBLIC_IPV6_RANGE = '2000::/3'

export const BLOCKED_IPV6_RANGES = [
  '2001::/23', // protocols, among them a tunnel that holds addresses of version 4
  '2001:db8::/32', // documentation
  '2002::/16', // holds addresses of version 4
  '2620:4f:8000::/48', // name servers for private addresses
  '3fff::/20', // documentation
]

/** Names that only this computer or its network gives. */
const LOCAL_NAME = /(^|\.)(localhost|localdomain|local|internal|intranet|lan|home\.arpa)$/

const listOf = (ranges: string[], family: 'ipv4' | 'ipv6'): BlockList => {
  const list = new BlockList()
  for (const range of ranges) {
    const [address, prefix] = range.split('/') as [string, string]
    list.addSubnet(address, Number(prefix), family)
  }
  return list
}
const blocked4 = listOf(BLOCKED_IPV4_RANGES, 'ipv4')
const blocked6 = listOf(BLOCKED_IPV6_RANGES, 'ipv6')
const public6 = listOf([PUBLIC_IPV6_RANGE], 'ipv6')

/** False for whatever is no address. */
export function isPublicAddress(address: string): boolean {
  const family = isIP(address)
  if (family === 4) return !blocked4.check(address)
  return family === 6 && public6.check(address, 'ipv6') && !blocked6.check(address, 'ipv6')
}

/** The same of what a name leads to: some programs lead all connections through themselves, and answer so for every name. */
export const isPublicAnswer = ({ address }: { address: string }): boolean =>
  isPublicAddress(address) || /^198\.1[89]\./.test(address)

/** Of a host as `URL.hostname` has it. A name that passes may still lead to a private address: look it up. */
export function isPublicHost(hostname: string): boolean {
  const host = plainHost(hostname)
  if (isIP(host)) return isPublicAddress(host)
  // A name without a dot is one of the own network.
  return host.includes('.') && !LOCAL_NAME.test(host)
}

/** Without the brackets of version 6 and the dot that may end a name. */
export const plainHost = (hostname: string): string =>
  hostname
    .toLowerCase()
    .replace(/^\[(.*)\]$/, '$1')
    .replace(/\.$/, '')
