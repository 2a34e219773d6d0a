import { extractAgentSessionId } from '@shared/data/agent'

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
  type ExportedMessage,
  exportMarkdownContentAsFile,
  exportMessageTo,
  exportMessageAsMarkdown,
  getMessageTitle,
  messagesToMarkdown,
  messageToMarkdown,
} from '../export'
import { messageTranslations } from './MessageTranslations'
import { saveCodeBlock } from './saveCodeBlock'

/** The stored message, with what lists leave out. The messages of agents are kept apart from those of chats. */
async function readWhole(item: MessageListItem): Promise<ExportedMessage> {
  const { id, topicId } = item
  const sessionId = extractAgentSessionId(topicId)
  const { data } = await (sessionId
    ? dataApiService.get('/agent-sessions/:sessionId/messages/:messageId', {
        params: { sessionId, messageId: id },
      })
    : dataApiService.get('/messages/:id', { params: { id } }))
  return { ...item, parts: data.parts ?? [] }
}

async function readConversationName({ topicId }: MessageListItem): Promise<string> {
  const sessionId = extractAgentSessionId(topicId)
  const { name } = await (sessionId
    ? dataApiService.get('/agent-sessions/:sessionId', { params: { sessionId } })
    : dataApiService.get('/topics/:topicId', { params: { topicId } }))
  return name?.trim() ?? ''
}

const telling =
  <Args extends unknown[]>(work: (...args: Args) => Promise<unknown>) =>
  async (...args: Args): Promise<void> => {
    try {
      await work(...args)
    } catch (error) {
      toast.error(formatErrorMessageWithPrefix(error, i18n.t('chat.topics.export.failed')))
    }
  }

const sendTo = (destination: Destination) =>
  telling(async (item: MessageListItem) =>
    exportMessageTo(destination, await readWhole(item), () => readConversationName(item)),
  )

/** What can be done with the content of stored messages, on every page. They tell the user of failures themselves. */
export const contentActions = {
  saveCodeBlock,
  translateMessage: messageTranslations.translate,
  abortMessageTranslation: messageTranslations.abort,
  removeMessageTranslation: messageTranslations.remove,
  exportMessageAsMarkdown: telling(async (item: MessageListItem, includesReasoning?: boolean) =>
    exportMessageAsMarkdown(await readWhole(item), includesReasoning),
  ),
  exportToWord: telling(async (item: MessageListItem) => {
    const message = await readWhole(item)
    const [markdown, fileName] = await Promise.all([messageToMarkdown(message), getMessageTitle(message)])
    await ipcApi.request('export.word.from_markdown', { markdown, fileName })
  }),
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
