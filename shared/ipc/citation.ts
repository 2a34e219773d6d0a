import { z } from 'zod'

import { defineRoute, nothing } from './define'

export const citationRoutes = {
  /** A short text from a cited page; empty when there is none. */
  'citation.fetch_preview': defineRoute({
    input: z.object({ url: z.string(), requestId: z.string() }),
    output: z.object({ content: z.string() }),
  }),
  /** Cancels all running requests of this view. */
  'citation.cancel_previews': defineRoute({ input: z.object({ requestId: z.string() }), output: nothing }),
}
