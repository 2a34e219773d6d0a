import { normalizeProxyBypassRules, ProxyBypassRuleMatcher, type ProxyLogger } from './bypassRules.ts'
import { normalizeProxyEndpoint, type ProxyEndpoint } from './endpoint.ts'
import type { ProxyRules } from './environment.ts'

/** The rules, understood. */
export interface ProxyRouting {
  /** Without one everything goes directly. */
  endpoint?: ProxyEndpoint
  bypassRules: string[]
  isDirect(address: string): boolean
}

/** An address that is no proxy's is an error. */
export function readProxyRouting(
  { proxyRules = '', proxyBypassRules }: ProxyRules,
  logger?: ProxyLogger,
): ProxyRouting {
  const endpoint = normalizeProxyEndpoint(proxyRules)
  const bypassRules = normalizeProxyBypassRules(proxyBypassRules)
  const matcher = new ProxyBypassRuleMatcher(bypassRules, logger)
  return { endpoint, bypassRules, isDirect: (address) => !endpoint || matcher.isByPass(address, logger) }
}
