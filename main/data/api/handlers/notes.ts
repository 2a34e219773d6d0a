import { noteApi } from '@shared/data/api/notes'

import { noteService } from '../../services/NoteService'
import { implementApi } from '../implementApi'

export const noteHandlers = implementApi(noteApi, {
  '/notes': {
    GET: ({ query }) => noteService.list(query.rootPath),
    PATCH: ({ body }) => noteService.update(body),
    DELETE: ({ query }) => noteService.remove(query),
  },
  '/notes/path': { PATCH: ({ body }) => noteService.move(body) },
})
