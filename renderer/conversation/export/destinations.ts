import { NOTE_SERVICES, type NoteServiceId } from '@shared/ipc/noteServices'

import { conversationToMarkdown, type ExportedConversation } from './conversation'
import { type ExportedMessage, messageToMarkdown, messageToMarkdownWithReasoning } from './messageMarkdown'
import { exportToNoteService } from './noteServices'
import { SaveToKnowledgePopup } from './SaveToKnowledgePopup'
import { exportToNotes } from './saveToNotes'
import { getMessageTitle } from './titles'

/** Every place that takes conversations and messages. */
export const DESTINATIONS = ['notes', 'knowledge', 'obsidian', ...NOTE_SERVICES] as const
export type Destination = (typeof DESTINATIONS)[number]

export const DESTINATION_LABEL_KEYS: Record<Destination, string> = {
  notes: 'notes.save',
  knowledge: 'chat.save.knowledge.title',
  obsidian: 'chat.topics.export.obsidian',
  notion: 'chat.topics.export.notion',
  yuque: 'chat.topics.export.yuque',
  joplin: 'chat.topics.export.joplin',
  siyuan: 'chat.topics.export.siyuan',
}

const isService = (destination: Destination): destination is NoteServiceId =>
  NOTE_SERVICES.includes(destination as NoteServiceId)

/** Loaded on demand, because the front matter of its notes needs a large YAML library. */
const loadObsidian = async () => ({
  ...(await import('./obsidian/ObsidianExportPopup')),
  ...(await import('./obsidian/obsidianNote')),
})

/** Tells the user what came of it, unless something could not even be read. */
export async function exportConversationTo(
  destination: Destination,
  conversation: ExportedConversation,
): Promise<void> {
  const { name, getMessages } = conversation
  if (destination === 'notes') {
    await exportToNotes(async () => [name, await conversationToMarkdown(conversation)])
  } else if (destination === 'knowledge') {
    await SaveToKnowledgePopup.show({ title: name, messages: await getMessages() })
  } else if (isService(destination)) {
    await exportToNoteService(destination, async () => ({
      title: name,
      content: { messages: await getMessages() },
      hasHeading: true,
    }))
  } else {
    const { ObsidianExportPopup, OBSIDIAN_METHODS } = await loadObsidian()
    await ObsidianExportPopup.show({
      title: name,
      processingMethod: OBSIDIAN_METHODS.NEW_OR_OVERWRITE,
      makeMarkdown: (includesReasoning) => conversationToMarkdown(conversation, includesReasoning),
    })
  }
}

export async function exportMessageTo(
  destination: Destination,
  message: ExportedMessage,
  getConversationName: () => Promise<string>,
): Promise<void> {
  if (destination === 'notes') {
    await exportToNotes(async () => [await getMessageTitle(message), await messageToMarkdown(message)])
  } else if (destination === 'knowledge') {
    await SaveToKnowledgePopup.show({ title: await getMessageTitle(message), messages: [message] })
  } else if (isService(destination)) {
    await exportToNoteService(destination, async () => ({
      title: await getMessageTitle(message),
      content: { messages: [message] },
      hasHeading: false,
    }))
  } else {
    const { ObsidianExportPopup, OBSIDIAN_METHODS } = await loadObsidian()
    // Messages of one conversation come together in one note.
    await ObsidianExportPopup.show({
      title: (await getConversationName()).replaceAll('\\', '_') || 'Untitled',
      processingMethod: OBSIDIAN_METHODS.APPEND,
      makeMarkdown: (includesReasoning) =>
        (includesReasoning ? messageToMarkdownWithReasoning : messageToMarkdown)(message),
    })
  }
}
