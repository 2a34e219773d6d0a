import { z } from 'zod'

import { defineRoute, nothing } from './define'

/** `error` says why it failed, in words that a page may show. */
const outcome = z.object({ success: z.boolean(), error: z.string().optional() })

/** Controls the local API gateway, at the address from the preferences. Whether it runs is in the shared cache. */
export const gatewayRoutes = {
  'api_gateway.start': defineRoute({ input: nothing, output: outcome }),
  'api_gateway.stop': defineRoute({ input: nothing, output: outcome }),
  'api_gateway.restart': defineRoute({ input: nothing, output: outcome }),
  /** Address of this computer in its local network. */
  'api_gateway.get_network_address': defineRoute({ input: nothing, output: z.ipv4().nullable() }),
}
