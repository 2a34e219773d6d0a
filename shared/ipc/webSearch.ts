import { z } from 'zod'

import { WEB_SEARCH_PROVIDER_IDS } from '../data/preference'
import { defineRoute, nothing } from './define'

const providerId = z.enum(WEB_SEARCH_PROVIDER_IDS)

/** Test requests to a search service. They only report whether it answers. */
export const webSearchRoutes = {
  'web_search.search_keywords': defineRoute({
    input: z.object({ providerId, keywords: z.array(z.string()) }),
    output: nothing,
  }),
  'web_search.fetch_urls': defineRoute({
    input: z.object({ providerId, urls: z.array(z.string()) }),
    output: nothing,
  }),
}
