import { searchApi } from '@shared/data/api/search'

import { implementApi } from '../api/implementApi'
import { contentSearchService } from './ContentSearchService'
import { entitySearchService } from './EntitySearchService'

export const searchHandlers = implementApi(searchApi, {
  '/search/messages': { GET: ({ query }) => contentSearchService.search(query) },
  '/search/entities': { GET: ({ query }) => entitySearchService.search(query) },
})
