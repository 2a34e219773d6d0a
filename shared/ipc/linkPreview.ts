import { z } from 'zod'

import { defineRoute, nothing } from './define'

const request = z.object({ url: z.string(), requestId: z.string() })

/** Requests for the preview card of a link. Addresses written by models may only lead to the public web. */
export const linkPreviewRoutes = {
  /** Beginning of a web page; empty when it can't be fetched. */
  'link_preview.fetch_page': defineRoute({ input: request, output: z.object({ html: z.string() }) }),
  /** An image as a data URL; empty when it can't be fetched. */
  'link_preview.fetch_image': defineRoute({ input: request, output: z.object({ dataUrl: z.string() }) }),
  /** An X post as JSON from X's oEmbed service; empty when it can't be fetched. */
  'link_preview.fetch_x_post': defineRoute({ input: request, output: z.object({ json: z.string() }) }),
  /** Cancels all running requests of this view. */
  'link_preview.cancel': defineRoute({ input: z.object({ requestId: z.string() }), output: nothing }),
}
