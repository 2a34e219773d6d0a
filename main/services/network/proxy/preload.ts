import { getNodeProxyConfigFromEnvironment } from './environment.ts'
import { readProxyRouting } from './routing.ts'

/**
 * Loaded into our own scripts that run as child processes, before the script itself: their requests take the way that
 * the program had when it started them. Node.js reads this file and those it imports as they stand.
 */
const rules = getNodeProxyConfigFromEnvironment()
if (rules) {
  const [{ setGlobalDispatcher }, { createDirectDispatcher, createRoutingDispatcher }] = await Promise.all([
    import('undici'),
    import('./dispatchers.ts'),
  ])
  setGlobalDispatcher(createRoutingDispatcher(readProxyRouting(rules), createDirectDispatcher()))
}
