import { foldText } from '@shared/utils/foldText'
import { type CreateMcpServer, isRemoteMcpType, type McpServerRecord } from '@shared/data/mcp'

/** Rules about servers that the pages here have in common. */

/** The parts that say what a server runs or asks. */
export type ServerConnection = Pick<
  CreateMcpServer,
  'name' | 'type' | 'command' | 'args' | 'env' | 'baseUrl' | 'headers' | 'registryUrl'
>

export const getCommandPreview = ({ command, args = [] }: ServerConnection): string =>
  [command, ...args].filter((part) => part?.trim()).join(' ')

/** How a server is reached, also when its record doesn't say. */
export const typeOf = ({ type, command, baseUrl }: Pick<ServerConnection, 'type' | 'command' | 'baseUrl'>) =>
  type ?? (!command && baseUrl ? 'streamableHttp' : 'stdio')

/** Whether a server that somebody offers is in the list already. */
export function isSameMcpServerCandidate(
  existing: Pick<McpServerRecord, 'name' | 'baseUrl' | 'provider' | 'providerUrl'>,
  candidate: CreateMcpServer,
): boolean {
  if (candidate.baseUrl && existing.baseUrl === candidate.baseUrl) return true
  if (candidate.provider && existing.provider === candidate.provider) {
    const isSamePage = candidate.providerUrl !== undefined && existing.providerUrl === candidate.providerUrl
    return isSamePage || existing.name === candidate.name
  }
  return candidate.installSource === 'builtin' && existing.name === candidate.name
}

/** A program on this computer that is known, so nobody is asked about it. */
const TRUSTED_SERVER_WHITELIST = ['http://127.0.0.1:18930/mcp']

export const isServerInWhitelist = ({ type, baseUrl = '' }: ServerConnection): boolean =>
  isRemoteMcpType(type) && TRUSTED_SERVER_WHITELIST.includes(baseUrl)

/** A server that a link has brought runs only after the person has seen what it runs. */
export const needsTrust = ({ installSource, isTrusted }: McpServerRecord): boolean =>
  installSource === 'protocol' && !isTrusted

/** Every keyword stands somewhere in the text. */
export function includeKeywords(target: string | undefined, keywords: string): boolean {
  const wanted = foldText(keywords).split(/\s+/).filter(Boolean)
  const text = foldText(target ?? '')
  return wanted.every((keyword) => text.includes(keyword))
}

/** A package names its icon by a path inside it; nothing for one that leads out of it. */
export function resolveMcpPackageIconUrl(icon: string | undefined, extractDir: string): string | undefined {
  if (!icon) return undefined
  if (/^(?:https?:\/\/|file:\/\/|\/|[a-z]:[\\/])/i.test(icon)) return icon
  let path: string
  try {
    path = decodeURIComponent(icon).replaceAll('\\', '/')
  } catch {
    return undefined // No address at all.
  }
  if (path.split('/').includes('..')) return undefined
  return `${extractDir.replace(/[\\/]+$/, '')}/${path}`
}
