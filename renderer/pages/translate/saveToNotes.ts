import { saveAsNote } from '@renderer/hooks/notes/notesFolder'

const TRANSLATION_RESULT_TITLE_MAX_LENGTH = 80

/** Its first line. */
const getTitleFromTranslationResult = (translation: string): string =>
  (translation.trim().split(/\r?\n/)[0] ?? '').slice(0, TRANSLATION_RESULT_TITLE_MAX_LENGTH)

/** As a new note beside the others. */
export const saveToNotes = (translation: string): Promise<unknown> =>
  saveAsNote(getTitleFromTranslationResult(translation), translation)
