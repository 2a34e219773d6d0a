import { z } from 'zod'

import { defineRoute, nothing } from './define'

/** Why it failed, in words that a page may show. */
const outcome = z.object({ success: z.boolean(), error: z.string().optional() })

/** The local gateway at the address of its preferences. Whether it runs stands in the shared cache. */
export const gatewayRoutes = {
  'api_gateway.start': defineRoute({ input: nothing, output: outcome }),
  'api_gateway.stop': defineRoute({ input: nothing, output: outcome }),
  'api_gateway.restart': defineRoute({ input: nothing, output: outcome }),
  /** This computer as other devices of its network know it. */
  'api_gateway.get_network_address': defineRoute({ input: nothing, output: z.ipv4().nullable() }),
}
