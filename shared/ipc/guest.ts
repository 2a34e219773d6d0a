import { z } from 'zod'

import { defineRoute } from './define'

export const guestRoutes = {
  /**
   * Registers a foreign page, such as HTML written by a model, and returns the address at which one frame of the
   * calling window can show it. `GuestFrame` does all of it.
   */
  'guest.add': defineRoute({
    input: z.strictObject({
      html: z.string(),
      /** Whether the page may access the public web. */
      hasNetwork: z.boolean().optional(),
      /** Folder to which the page's relative addresses refer. */
      folder: z.string().optional(),
    }),
    output: z.string(),
  }),
}
