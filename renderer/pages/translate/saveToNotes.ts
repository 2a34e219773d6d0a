import { getTitleFromString } from '@renderer/conversation/export'
import { saveAsNote } from '@renderer/hooks/notes/notesFolder'

/** As a new note beside the others. */
export const saveToNotes = (translation: string): Promise<unknown> =>
  saveAsNote(getTitleFromString(translation) || translation.trim().split('\n')[0]!.slice(0, 80), translation)
