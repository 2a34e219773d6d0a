import { z } from 'zod'

import { defineRoute, nothing } from './define'

const request = z.object({ url: z.string(), requestId: z.string() })

/** What the card of a link shows. Addresses that models wrote lead to the public web and nowhere else. */
export const linkPreviewRoutes = {
  /** The beginning of a web page; empty when there is none to be had. */
  'link_preview.fetch_page': defineRoute({ input: request, output: z.object({ html: z.string() }) }),
  /** A picture as a "data:" address; empty when there is none to be had. */
  'link_preview.fetch_image': defineRoute({ input: request, output: z.object({ dataUrl: z.string() }) }),
  /** How X itself would show one of its posts elsewhere, as JSON; empty when there is none to be had. */
  'link_preview.fetch_x_post': defineRoute({ input: request, output: z.object({ json: z.string() }) }),
  /** Ends every fetch under way for this view. */
  'link_preview.cancel': defineRoute({ input: z.object({ requestId: z.string() }), output: nothing }),
}
