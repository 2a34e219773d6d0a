import type { PageServer, ProxyRoute } from '../types'
import { type Gate, openGate } from './gate'
import { decisions } from './guarded'
import type { PagePlaces } from './addresses'
import { connectThrough } from './tunnel'

let gate: Gate | null = null

export const pageServer: PageServer = {
  get origin() {
    return runningGate().addresses.origin
  },
  handleBytes(route, handler) {
    const { byteHandlers } = decisions
    if (byteHandlers.has(route)) throw new Error(`The byte route "${route}" already has a handler`)
    byteHandlers.set(route, handler)
    return () => {
      if (byteHandlers.get(route) === handler) byteHandlers.delete(route)
    }
  },
  setFileGuard: (guard) => (decisions.mayRead = guard),
  setProxyRoute(route) {
    decisions.proxyRoute = route
    gate?.reroute()
  },
  async connect(url, address) {
    const port = Number(url.port) || (url.protocol === 'https:' ? 443 : 80)
    return connectThrough(await decisions.proxyRoute(url.href), address, port)
  },
}

/** The way to the network that counts now. */
export const currentRoute: ProxyRoute = (url) => decisions.proxyRoute(url)

export async function startServer(places: PagePlaces): Promise<Gate> {
  return (gate = await openGate(places))
}

export function runningGate(): Gate {
  if (!gate) throw new Error('The runtime has not been started')
  return gate
}
