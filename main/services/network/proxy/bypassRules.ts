import { BlockList, isIP, isIPv4 } from 'node:net'

import { escapePattern } from '../../../../shared/utils/escapePattern.ts'

const ProxyBypassRuleType = { Local: 'local', Ip: 'ip', Cidr: 'cidr', Domain: 'domain' } as const
type ProxyBypassRuleType = (typeof ProxyBypassRuleType)[keyof typeof ProxyBypassRuleType]

/** One entry of the list of hosts that are reached without the proxy. */
interface ProxyBypassRule {
  type: ProxyBypassRuleType
  matchType: 'exact' | 'wildcardSubdomain' | 'generalWildcard'
  rule: string
  /** Without "://"; absent: any. */
  scheme?: string
  port?: string
  ip?: string
  domain?: string
  cidr?: { address: string; prefixLength: number; block: BlockList }
  regex?: RegExp
}

/** Where faults are told; the same code serves child processes, which have no log. */
export interface ProxyLogger {
  warn(message: string, ...values: unknown[]): void
  error(message: string, ...values: unknown[]): void
}

/** Decides by the rules which addresses are reached directly. */
export class ProxyBypassRuleMatcher {
  private rules: ProxyBypassRule[] = []

  constructor(rules: readonly string[] = [], logger?: ProxyLogger) {
    this.updateByPassRules(rules, logger)
  }

  /** Takes the place of the rules so far; what is no rule is left out. */
  updateByPassRules(texts: readonly string[], logger?: ProxyLogger): void {
    this.rules = texts.flatMap((text) => {
      const rule = parseProxyBypassRule(text)
      if (!rule) logger?.warn(`Skipping invalid proxy bypass rule: ${text}`)
      return rule ?? []
    })
  }

  isByPass(address: string, logger?: ProxyLogger): boolean {
    if (this.rules.length === 0) return false
    try {
      const url = new URL(address)
      const scheme = url.protocol.slice(0, -1)
      const port = url.port || DEFAULT_PORTS[scheme] || ''
      return this.rules.some(
        (rule) =>
          (!rule.scheme || rule.scheme === scheme) &&
          (!rule.port || rule.port === port) &&
          covers(rule, url.hostname),
      )
    } catch (error) {
      logger?.error('Failed to check bypass:', error)
      return false
    }
  }
}

/** The rules of a text, which stand apart by commas or semicolons. */
export function normalizeProxyBypassRules(rules: string | readonly string[] = []): string[] {
  const texts = typeof rules === 'string' ? rules.split(/[,;]/) : rules
  return texts.map((text) => text.trim()).filter(Boolean)
}

const DEFAULT_PORTS: Record<string, string> = { http: '80', ws: '80', https: '443', wss: '443', ftp: '21' }

const withoutBrackets = (host: string) => host.replace(/^\[/, '').replace(/\]$/, '')

// ---- reading a rule -------------------------------------------------------------------------------------------

function parseProxyBypassRule(text: string): ProxyBypassRule | undefined {
  const trimmed = text.trim()
  if (trimmed === '<local>') return { type: ProxyBypassRuleType.Local, matchType: 'exact', rule: trimmed }
  const [, scheme, rest = ''] = /^(?:([a-z][a-z\d+.-]*):\/\/)?(.*)$/is.exec(trimmed) ?? []
  const common = scheme ? { scheme: scheme.toLowerCase() } : {}

  const cidr = parseCidr(withoutBrackets(rest))
  if (cidr) return { type: ProxyBypassRuleType.Cidr, matchType: 'exact', rule: rest, ...common, cidr }

  const { host, port } = splitPort(rest)
  const rule = withoutBrackets(host)
  if (!rule) return undefined
  return { ...parseHost(rule), rule, ...common, ...(port && { port }) }
}

function parseCidr(text: string): ProxyBypassRule['cidr'] {
  const [, address = '', length] = /^(.+)\/(\d{1,3})$/.exec(text) ?? []
  const prefixLength = Number(length)
  if (!isIP(address) || prefixLength > (isIPv4(address) ? 32 : 128)) return undefined
  const block = new BlockList()
  block.addSubnet(address, prefixLength, familyOf(address))
  return { address, prefixLength, block }
}

/** The last part of an IPv6 address looks like a port, but only behind brackets there is one. */
function splitPort(text: string): { host: string; port?: string } {
  if (isIP(withoutBrackets(text))) return { host: text }
  const [, host, port] = /^(.*):(\d+)$/s.exec(text) ?? []
  if (host === undefined || (host.startsWith('[') && !host.includes(']'))) return { host: text }
  return { host, port }
}

/** Four numbers, or fewer with a "*" for all the rest, as Windows writes them. */
const IPV4_PATTERN = /^(?:\d{1,3}|\*)(?:\.(?:\d{1,3}|\*)){3}$|^\d{1,3}(?:\.\d{1,3}){0,2}\.\*$/

function parseHost(host: string): Omit<ProxyBypassRule, 'rule'> {
  const { Ip, Domain } = ProxyBypassRuleType
  if (isIP(host)) return { type: Ip, matchType: 'exact', ip: host }
  if (IPV4_PATTERN.test(host)) {
    const pattern = host.replaceAll('.', '\\.').replace(/\*$/, '[\\d.]+').replaceAll('*', '\\d+')
    return { type: Ip, matchType: 'generalWildcard', regex: new RegExp(`^${pattern}$`) }
  }
  const domain = host.toLowerCase()
  const [, parent] = /^\*?\.(.*)$/s.exec(domain) ?? []
  if (parent !== undefined && !parent.includes('*')) {
    return { type: Domain, matchType: 'wildcardSubdomain', domain: parent }
  }
  if (!domain.includes('*')) return { type: Domain, matchType: 'exact', domain }
  const pattern = domain.split('*').map(escapePattern).join('.*')
  return { type: Domain, matchType: 'generalWildcard', regex: new RegExp(`^${pattern}$`) }
}

// ---- matching a host ------------------------------------------------------------------------------------------

function covers(rule: ProxyBypassRule, hostname: string): boolean {
  const host = withoutBrackets(hostname)
  const { Local, Ip, Cidr } = ProxyBypassRuleType
  if (rule.type === Local) return isLocalHostname(hostname)
  if (rule.type === Ip) return isIP(host) !== 0 && (rule.ip === host || (rule.regex?.test(host) ?? false))
  if (rule.type === Cidr) return isInBlock(host, rule.cidr!)
  return isIP(host) === 0 && matchHostnameRule(hostname, rule)
}

function matchHostnameRule(hostname: string, rule: ProxyBypassRule): boolean {
  const host = hostname.toLowerCase()
  if (rule.matchType === 'generalWildcard') return rule.regex?.test(host) ?? false
  if (!rule.domain) return false
  return host === rule.domain || (rule.matchType === 'wildcardSubdomain' && host.endsWith(`.${rule.domain}`))
}

function isInBlock(host: string, { address, block }: NonNullable<ProxyBypassRule['cidr']>): boolean {
  return isIP(host) !== 0 && isIP(host) === isIP(address) && block.check(host, familyOf(host))
}

const familyOf = (address: string) => (isIPv4(address) ? 'ipv4' : 'ipv6')

/** This computer itself, and names that only the local network can know. */
function isLocalHostname(hostname: string): boolean {
  const host = withoutBrackets(hostname).toLowerCase()
  if (isIP(host)) return host === '::1' || host.startsWith('127.')
  return !host.includes('.') || host.endsWith('.localhost')
}
