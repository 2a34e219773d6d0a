import { setGlobalDispatcher } from 'undici'

import { imposeChildProxy } from './childEnvironment'
import type { ProxyLogger } from './proxy/bypassRules'
import { createDirectDispatcher, createRoutingDispatcher } from './proxy/dispatchers'
import type { ProxyEndpoint } from './proxy/endpoint'
import { buildNodeProxyEnvironment } from './proxy/environment'
import { readProxyRouting } from './proxy/routing'
import type { ProxyConfig } from './proxyConfig'
import type { ProxyScript } from './ProxyScript'
import { ScriptedDispatcher } from './ScriptedDispatcher'

/** The routing for whoever must build it again, such as a worker; a new version means that it has changed. */
export type ProxyRoutingSnapshot =
  | { version: number; mode: 'direct' }
  | { version: number; mode: 'proxy'; endpoint: ProxyEndpoint; bypassRules: string[] }

/** "direct" or the address of a proxy. */
type FindRoute = (address: string) => string | Promise<string>

/** The way of the main process's own requests, and of the child processes that it starts. */
export class NodeProxyController {
  private readonly direct = createDirectDispatcher()
  private snapshot: ProxyRoutingSnapshot = { version: 0, mode: 'direct' }
  private route: FindRoute = () => 'direct'

  constructor(private readonly logger: ProxyLogger) {}

  /** An address that is no proxy's is an error, and everything stays as it was. */
  configure(config: Partial<ProxyConfig>, script?: ProxyScript): void {
    const routing = readProxyRouting(config, this.logger)
    const { endpoint, bypassRules, isDirect } = routing
    // Requests under way go on over the dispatcher before, whose connections then end by themselves.
    setGlobalDispatcher(
      script
        ? new ScriptedDispatcher(script, this.direct)
        : createRoutingDispatcher(routing, this.direct, this.logger),
    )
    const version = this.snapshot.version + 1
    this.snapshot = endpoint ? { version, mode: 'proxy', endpoint, bypassRules } : { version, mode: 'direct' }
    this.route = script
      ? (address) => script.find(address)
      : (address) => (isDirect(address) ? 'direct' : config.proxyRules!.trim())

    // A system without a proxy says nothing about what the user has set for the programs in their shell.
    const isSilent = config.mode === 'system' && !endpoint
    imposeChildProxy(isSilent ? undefined : buildNodeProxyEnvironment(config))
  }

  getRoutingSnapshot = (): ProxyRoutingSnapshot => this.snapshot

  /** The same way for requests that others make on behalf of the pages. */
  findRoute: FindRoute = (address) => this.route(address)
}
