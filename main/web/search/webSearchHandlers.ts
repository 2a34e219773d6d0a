import type { HandlersOf } from '@shared/ipc/define'
import type { webSearchRoutes } from '@shared/ipc/webSearch'

import { application } from '../../core/application'
import { classifyWebLookupError } from './lookupFailure'

export const webSearchHandlers: HandlersOf<typeof webSearchRoutes> = {
  'web_search.search_keywords': (request) =>
    check(application.get('WebSearchService').searchKeywords(request)),
  'web_search.fetch_urls': (request) => check(application.get('WebSearchService').fetchUrls(request)),
}

/** Pages only ask whether a service works, and say in their own words what is missing in its settings. */
async function check(lookup: Promise<unknown>): Promise<void> {
  try {
    await lookup
  } catch (error) {
    const { i18nKey } = classifyWebLookupError(error)
    throw i18nKey ? Object.assign(error as Error, { i18nKey }) : error
  }
}
