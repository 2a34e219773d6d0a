import { toast } from '@renderer/components/kit'
import i18n from '@renderer/i18n'
import { formatErrorMessageWithPrefix } from '@renderer/services/errors'
import { saveAsNote } from '@renderer/services/notesFolder'

import { type ExportedMessage, messageToMarkdown } from './messageMarkdown'
import { topicToMarkdown } from './saveMarkdown'
import { getMessageTitle } from './titles'

/** As a new note in the notes folder; tells the user what came of it. */
async function exportToNotes(makeNote: () => Promise<[title: string, markdown: string]>): Promise<void> {
  try {
    await saveAsNote(...(await makeNote()))
    toast.success(i18n.t('notes.saved'))
  } catch (error) {
    toast.error(formatErrorMessageWithPrefix(error, i18n.t('chat.topics.export.failed')))
  }
}

export const exportMessageToNotes = (message: ExportedMessage): Promise<void> =>
  exportToNotes(async () => [await getMessageTitle(message), await messageToMarkdown(message)])

export const exportTopicToNotes = (topic: { id: string; name: string }): Promise<void> =>
  exportToNotes(async () => [topic.name, await topicToMarkdown(topic)])
