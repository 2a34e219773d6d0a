import { toast } from '@renderer/components/kit'
import i18n from '@renderer/i18n'
import { formatErrorMessageWithPrefix } from '@renderer/services/errors'
import { saveAsNote } from '@renderer/services/notesFolder'

/** As a new note in the notes folder; tells the user what came of it. */
export async function exportToNotes(
  makeNote: () => Promise<[title: string, markdown: string]>,
): Promise<void> {
  try {
    await saveAsNote(...(await makeNote()))
    toast.success(i18n.t('notes.saved'))
  } catch (error) {
    toast.error(formatErrorMessageWithPrefix(error, i18n.t('chat.topics.export.failed')))
  }
}
