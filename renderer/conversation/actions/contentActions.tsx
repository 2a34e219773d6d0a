import { ContentPopup, toast } from '@renderer/components/kit'
import type { MessageListActions, MessageListItem } from '@renderer/components/message-list'
import { CitationsPanel } from '@renderer/components/message/citations/CitationCards'
import type { CitationRecord } from '@renderer/components/message/citations/record'
import i18n from '@renderer/i18n'
import { dataApiService } from '@renderer/services/dataApi/DataApiService'
import { formatErrorMessageWithPrefix } from '@renderer/services/errors'
import { ipcApi } from '@renderer/services/ipcApi'

import {
  type Destination,
  exportMarkdownContentAsFile,
  exportMessageTo,
  exportMessageAsMarkdown,
  getMessageTitle,
  messagesToMarkdown,
  messageToMarkdown,
} from '../export'
import { messageTranslations } from './MessageTranslations'
import { saveCodeBlock } from './saveCodeBlock'

const sendTo = (destination: Destination) => async (item: MessageListItem) => {
  const { data } = await dataApiService.get('/messages/:id', { params: { id: item.id } })
  await exportMessageTo(destination, { ...item, parts: data.parts })
}

/** What can be done with the content of stored messages, on every page. They tell the user of failures themselves. */
export const contentActions = {
  saveCodeBlock,
  translateMessage: messageTranslations.translate,
  abortMessageTranslation: messageTranslations.abort,
  removeMessageTranslation: messageTranslations.remove,
  async exportMessageAsMarkdown({ id, role, createdAt, model, messageSnapshot }, includesReasoning) {
    const { data } = await dataApiService.get('/messages/:id', { params: { id } })
    await exportMessageAsMarkdown(
      { id, role, createdAt, model, messageSnapshot, parts: data.parts },
      includesReasoning,
    )
  },
  async exportToWord(item) {
    const { data } = await dataApiService.get('/messages/:id', { params: { id: item.id } })
    const message = { ...item, parts: data.parts }
    try {
      const [markdown, fileName] = await Promise.all([messageToMarkdown(message), getMessageTitle(message)])
      await ipcApi.request('export.word.from_markdown', { markdown, fileName })
    } catch (error) {
      toast.error(formatErrorMessageWithPrefix(error, i18n.t('chat.topics.export.failed')))
    }
  },
  exportToNotes: sendTo('notes'),
  saveToKnowledge: sendTo('knowledge'),
  exportToNotion: sendTo('notion'),
  exportToYuque: sendTo('yuque'),
  exportToObsidian: sendTo('obsidian'),
  exportToJoplin: sendTo('joplin'),
  exportToSiyuan: sendTo('siyuan'),
  saveMessages: async (messages) =>
    exportMarkdownContentAsFile(await getMessageTitle(messages[0]!), await messagesToMarkdown(messages)),
  openCitationsPanel: ({ citations }) =>
    void ContentPopup.show({
      title: i18n.t('message.citations'),
      content: <CitationsPanel citations={citations as CitationRecord[]} />,
    }),
} satisfies MessageListActions
