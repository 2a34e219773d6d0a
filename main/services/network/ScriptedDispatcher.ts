import { Dispatcher } from 'undici'

import { loggerService } from '../../core/logger'
import { createProxyDispatcher } from './proxy/dispatchers'
import { normalizeProxyEndpoint } from './proxy/endpoint'
import type { ProxyScript } from './ProxyScript'

const logger = loggerService.withContext('ProxyScript')

/** Asks the system's proxy script about every request. */
export class ScriptedDispatcher extends Dispatcher {
  private readonly proxies = new Map<string, Dispatcher>()

  constructor(
    private readonly script: ProxyScript,
    private readonly direct: Dispatcher,
  ) {
    super()
  }

  override dispatch(options: Dispatcher.DispatchOptions, handler: Dispatcher.DispatchHandler): boolean {
    void this.choose(String(options.origin)).then((dispatcher) => dispatcher.dispatch(options, handler))
    return true
  }

  private async choose(origin: string): Promise<Dispatcher> {
    const way = await this.script.find(origin)
    if (way === 'direct') return this.direct
    try {
      const proxy = this.proxies.get(way) ?? createProxyDispatcher(normalizeProxyEndpoint(way)!)
      this.proxies.set(way, proxy)
      return proxy
    } catch (error) {
      logger.warn('The proxy script names a proxy that cannot be used', { way }, error)
      return this.direct
    }
  }
}
