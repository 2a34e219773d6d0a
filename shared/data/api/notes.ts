import { z } from 'zod'

import { MoveNoteSchema, type Note, RemoveNoteSchema, UpdateNoteSchema } from '../note'
import { answer, type ApiTable, nothing } from './define'

export const noteApi = {
  '/notes': {
    GET: { query: z.object({ rootPath: z.string() }), response: answer<Note[]>() },
    /** Also for a note that has no record yet. */
    PATCH: { body: UpdateNoteSchema, response: answer<Note>() },
    DELETE: { query: RemoveNoteSchema, response: nothing },
  },
  '/notes/path': { PATCH: { body: MoveNoteSchema, response: nothing } },
} satisfies ApiTable
