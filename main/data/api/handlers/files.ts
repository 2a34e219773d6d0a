import { fileApi } from '@shared/data/api/files'

import { fileEntryService } from '../../services/FileEntryService'
import { implementApi } from '../implementApi'

export const fileHandlers = implementApi(fileApi, {
  '/files/entries': { GET: ({ query }) => fileEntryService.listCursor(query) },
  '/files/entries/stats': { GET: () => fileEntryService.getStats() },
  '/files/entries/:id': { GET: ({ params }) => fileEntryService.getById(params.id) },
})
