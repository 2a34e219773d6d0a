import { searchApi } from '@shared/data/api/search'

import { contentSearchService } from '../../services/search/ContentSearchService'
import { entitySearchService } from '../../services/search/EntitySearchService'
import { implementApi } from '../implementApi'

export const searchHandlers = implementApi(searchApi, {
  '/search/messages': { GET: ({ query }) => contentSearchService.search(query) },
  '/search/entities': { GET: ({ query }) => entitySearchService.search(query) },
})
