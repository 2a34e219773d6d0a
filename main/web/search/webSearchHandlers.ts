import type { HandlersOf } from '@shared/ipc/define'
import type { webSearchRoutes } from '@shared/ipc/webSearch'

import { application } from '../../core/application'

export const webSearchHandlers: HandlersOf<typeof webSearchRoutes> = {
  'web_search.search_keywords': async (request) => {
    await application.get('WebSearchService').searchKeywords(request)
  },
  'web_search.fetch_urls': async (request) => {
    await application.get('WebSearchService').fetchUrls(request)
  },
}
