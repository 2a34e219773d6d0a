import { callbackify } from 'node:util'

import { Agent, buildConnector, Dispatcher, Pool, ProxyAgent } from 'undici'

import { bare, connectThroughSocks, proxyAuthorization } from '../../../../runtime/server/tunnel.ts'
import type { ProxyLogger } from './bypassRules.ts'
import type { ProxyEndpoint } from './endpoint.ts'
import type { ProxyRouting } from './routing.ts'

const MINUTE = 60_000

/**
 * A model may think for half an hour before the next word, and callers with less patience say so themselves. The
 * usual five minutes would end such answers.
 */
const LIMITS = { headersTimeout: 31 * MINUTE, bodyTimeout: 31 * MINUTE }

export const createDirectDispatcher = (): Dispatcher => new Agent(LIMITS)

export function createProxyDispatcher(endpoint: ProxyEndpoint): Dispatcher {
  if (endpoint.kind === 'socks') return new Agent({ ...LIMITS, connect: connectThrough(endpoint) })
  const address = new URL(endpoint.url)
  const open = (origin: string | URL, options: Pool.Options) => {
    const isProxy = String(origin) === address.href
    return new Pool(origin, {
      ...options,
      ...LIMITS,
      ...(isProxy && { connect: blameProxy(options.connect) }),
    })
  }
  return new ProxyAgent({
    ...LIMITS,
    uri: endpoint.url,
    token: proxyAuthorization(address),
    // Many proxies tunnel to port 443 only, and want plain requests whole.
    proxyTunnel: false,
    clientFactory: open,
    factory: open,
  })
}

/** A proxy that doesn't answer must not look like a service that doesn't. */
function blameProxy(connect: Pool.Options['connect']): buildConnector.connector {
  return (options, callback) =>
    (connect as buildConnector.connector)(options, (error, socket) =>
      error ? callback(Object.assign(error, FAR), null) : callback(null, socket!),
    )
}

/** The kind of failure that names the proxy. */
const FAR = { kind: 'network' }

function connectThrough(endpoint: Extract<ProxyEndpoint, { kind: 'socks' }>): buildConnector.connector {
  const encrypt = buildConnector({})
  return (options, callback) => {
    const { hostname, port, protocol } = options
    const isEncrypted = protocol === 'https:'
    const target = Number(port) || (isEncrypted ? 443 : 80)
    const open = () => connectThroughSocks(endpoint, bare(hostname), target)
    callbackify(open)((error, socket) => {
      if (error) callback(Object.assign(error, FAR), null)
      else if (isEncrypted) encrypt({ ...options, httpSocket: socket }, callback)
      else callback(null, socket)
    })
  }
}

/** The way of all requests under these rules. */
export function createRoutingDispatcher(
  { endpoint, bypassRules, isDirect }: ProxyRouting,
  direct: Dispatcher,
  logger?: ProxyLogger,
): Dispatcher {
  if (!endpoint) return direct
  const proxy = createProxyDispatcher(endpoint)
  return bypassRules.length > 0 ? new SelectiveDispatcher(proxy, direct, isDirect, logger) : proxy
}

/** Sends each request through the proxy or directly. The direct dispatcher is everybody's and stays open. */
export class SelectiveDispatcher extends Dispatcher {
  readonly #proxy: Dispatcher
  readonly #direct: Dispatcher
  readonly #isBypassed: (origin: string) => boolean
  readonly #logger: ProxyLogger | undefined

  constructor(
    proxy: Dispatcher,
    direct: Dispatcher,
    isBypassed: (origin: string) => boolean,
    logger?: ProxyLogger,
  ) {
    super()
    this.#proxy = proxy
    this.#direct = direct
    this.#isBypassed = isBypassed
    this.#logger = logger
  }

  override dispatch(options: Dispatcher.DispatchOptions, handler: Dispatcher.DispatchHandler): boolean {
    const isDirect = options.origin !== undefined && this.#isBypassed(String(options.origin))
    return (isDirect ? this.#direct : this.#proxy).dispatch(options, handler)
  }

  override close(): Promise<void>
  override close(callback: () => void): void
  override close(callback?: () => void): Promise<void> {
    return this.#close().finally(callback)
  }

  async #close(): Promise<void> {
    try {
      await this.#proxy.close()
    } catch (error) {
      this.#logger?.error('Failed to close dispatcher:', error)
      await this.destroy()
    }
  }

  override destroy(error?: Error | null): Promise<void>
  override destroy(callback: () => void): void
  override destroy(error: Error | null, callback: () => void): void
  override destroy(first?: Error | null | (() => void), second?: () => void): Promise<void> {
    const [error, callback] = typeof first === 'function' ? [null, first] : [first ?? null, second]
    return this.#destroy(error).finally(callback)
  }

  async #destroy(error: Error | null): Promise<void> {
    try {
      await this.#proxy.destroy(error)
    } catch (failure) {
      this.#logger?.error('Failed to destroy dispatcher:', failure)
    }
  }
}
