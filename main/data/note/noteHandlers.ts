import { noteApi } from '@shared/data/api/notes'

import { implementApi } from '../api/implementApi'
import { noteService } from './NoteService'

export const noteHandlers = implementApi(noteApi, {
  '/notes': {
    GET: ({ query }) => noteService.list(query.rootPath),
    PATCH: ({ body }) => noteService.update(body),
    DELETE: ({ query }) => noteService.remove(query),
  },
  '/notes/path': { PATCH: ({ body }) => noteService.move(body) },
})
