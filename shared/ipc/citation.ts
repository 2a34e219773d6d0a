import { z } from 'zod'

import { defineRoute, nothing } from './define'

export const citationRoutes = {
  /** A few words of a cited page; empty when there are none to be had. */
  'citation.fetch_preview': defineRoute({
    input: z.object({ url: z.string(), requestId: z.string() }),
    output: z.object({ content: z.string() }),
  }),
  /** Ends every fetch under way for this view. */
  'citation.cancel_previews': defineRoute({ input: z.object({ requestId: z.string() }), output: nothing }),
}
