import { z } from 'zod'

import { defineRoute } from './define'

export const guestRoutes = {
  /**
   * Takes in a page that isn't ours, such as model-written HTML, and answers the address at which one frame of the
   * calling window can show it. `GuestFrame` does all of it.
   */
  'guest.add': defineRoute({
    input: z.strictObject({
      html: z.string(),
      /** Whether it reaches the public web. */
      hasNetwork: z.boolean().optional(),
      /** Where its relative addresses begin. */
      folder: z.string().optional(),
    }),
    output: z.string(),
  }),
}
