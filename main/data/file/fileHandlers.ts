import { fileApi } from '@shared/data/api/files'

import { implementApi } from '../api/implementApi'
import { fileEntryService } from './FileEntryService'

export const fileHandlers = implementApi(fileApi, {
  '/files/entries': { GET: ({ query }) => fileEntryService.listCursor(query) },
  '/files/entries/stats': { GET: () => fileEntryService.getStats() },
  '/files/entries/:id': { GET: ({ params }) => fileEntryService.getById(params.id) },
})
