import type { HandlersOf } from '@shared/ipc/define'
import type { notesRoutes } from '@shared/ipc/notes'

import { refusePrivateFiles } from '../files/pageAccess'
import { NoteSearch } from './searchNotes'
import { createNote, storeLast } from './noteFiles'

/** One a window. */
const searches = new Map<string | null, NoteSearch>()

export const notesHandlers: HandlersOf<typeof notesRoutes> = {
  'notes.search': async ({ folder, keyword, options }, { senderId }) => {
    await refusePrivateFiles(folder)
    const search = searches.get(senderId) ?? new NoteSearch()
    searches.set(senderId, search)
    return search.search(folder, keyword, options)
  },
  'notes.create': async ({ folder, name, text }) => {
    await refusePrivateFiles(folder)
    return createNote(folder, name, text)
  },
  'notes.store_last': async (draft) => {
    await refusePrivateFiles(draft.path)
    return storeLast(draft)
  },
}
