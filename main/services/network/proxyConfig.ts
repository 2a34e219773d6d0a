import type { ProxyRules } from './proxy/environment'

/** How the program reaches the network. */
export interface ProxyConfig extends ProxyRules {
  mode: 'direct' | 'fixed_servers' | 'system'
  /** A script of the system that decides for each address; `proxyRules` is then its answer for the internet at large. */
  scriptUrl?: string
}

interface ProxyPreferences {
  mode: string
  url: string
  bypassRules: string
}

export function resolveProxyConfig({ mode, url, bypassRules }: ProxyPreferences): ProxyConfig {
  if (mode === 'none' || (mode === 'custom' && !url)) return { mode: 'direct' }
  if (mode !== 'custom') return { mode: 'system' }
  return { mode: 'fixed_servers', proxyRules: url, ...(bypassRules && { proxyBypassRules: bypassRules }) }
}

/** Equal for equal configurations only. */
export function proxyConfigKey({ mode, proxyRules, proxyBypassRules, scriptUrl }: ProxyConfig): string {
  return JSON.stringify([mode, proxyRules ?? null, proxyBypassRules ?? null, scriptUrl ?? null])
}
