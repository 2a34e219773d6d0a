import { normalizeProxyBypassRules } from './bypassRules.ts'
import { getProxyProtocol, isSocksProxyProtocol } from './endpoint.ts'

type Environment = Readonly<Record<string, string | undefined>>

export interface ProxyRules {
  /** The address of the proxy; without one everything goes directly. */
  proxyRules?: string
  /** Separated by commas or semicolons. */
  proxyBypassRules?: string
}

const OWN_RULES = 'ZENTRI_STUDIO_NODE_PROXY_RULES'
const OWN_BYPASS_RULES = 'ZENTRI_STUDIO_NODE_PROXY_BYPASS_RULES'

/** Every variable by which a program learns of a proxy. */
export const NODE_PROXY_ENV_KEYS = [
  OWN_RULES,
  OWN_BYPASS_RULES,
  'HTTP_PROXY',
  'HTTPS_PROXY',
  'http_proxy',
  'https_proxy',
  'ALL_PROXY',
  'all_proxy',
  'SOCKS_PROXY',
  'socks_proxy',
  'NO_PROXY',
  'no_proxy',
  'grpc_proxy',
] as const

export function getProxyEnvironment(environment: Environment = process.env): Record<string, string> {
  return Object.fromEntries(
    NODE_PROXY_ENV_KEYS.flatMap((key) => {
      const value = environment[key]
      return value?.trim() ? [[key, value]] : []
    }),
  )
}

/** What a child process needs to take the same way as the program itself. */
export function buildNodeProxyEnvironment({
  proxyRules = '',
  proxyBypassRules,
}: ProxyRules): Record<string, string> {
  const url = proxyRules.trim()
  if (!url) return {}
  const rules = normalizeProxyBypassRules(proxyBypassRules)
  const isSocks = isSocksProxyProtocol(getProxyProtocol(url))
  const forUrl = isSocks
    ? ['SOCKS_PROXY', 'socks_proxy', 'ALL_PROXY', 'all_proxy']
    : ['grpc_proxy', 'HTTP_PROXY', 'HTTPS_PROXY', 'http_proxy', 'https_proxy', 'ALL_PROXY', 'all_proxy']
  return {
    [OWN_RULES]: url,
    [OWN_BYPASS_RULES]: rules.join(','),
    ...(rules.length > 0 && { NO_PROXY: toNoProxy(rules), no_proxy: toNoProxy(rules) }),
    ...Object.fromEntries(forUrl.map((key) => [key, url])),
  }
}

/** Most programs know ".corp" and not "*.corp". */
const toNoProxy = (rules: readonly string[]) =>
  rules.flatMap((rule) => (/^\*\.[^*]+$/.test(rule) ? [rule, rule.slice(1)] : rule)).join(',')

/** The other way round: what a child process reads. */
export function getNodeProxyConfigFromEnvironment(environment?: Environment): ProxyRules | undefined {
  const variables = getProxyEnvironment(environment)
  const first = (keys: string[]) => keys.map((key) => variables[key]).find((value) => value !== undefined)
  const proxyRules = first([
    OWN_RULES,
    'ALL_PROXY',
    'all_proxy',
    'SOCKS_PROXY',
    'socks_proxy',
    'HTTPS_PROXY',
    'https_proxy',
    'HTTP_PROXY',
    'http_proxy',
  ])
  if (proxyRules === undefined) return undefined
  return { proxyRules, proxyBypassRules: first([OWN_BYPASS_RULES, 'NO_PROXY', 'no_proxy']) }
}
