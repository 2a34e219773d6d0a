import { toast } from '@renderer/components/kit'
import { saveAsNote } from '@renderer/hooks/notes/notesFolder'
import i18n from '@renderer/i18n'
import { tellFailure } from '@renderer/services/tellFailure'

import { keepPictures } from './pictures'

/** As a new note in the notes folder; tells the user what came of it. */
export async function exportToNotes(
  makeNote: () => Promise<[title: string, markdown: string]>,
): Promise<void> {
  try {
    const [title, markdown] = await makeNote()
    await saveAsNote(title, await keepPictures(markdown))
    toast.success(i18n.t('notes.saved'))
  } catch (error) {
    tellFailure(error, 'chat.topics.export.failed')
  }
}
