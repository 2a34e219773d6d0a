import { extractAgentSessionId } from '@shared/data/agent'

import { ContentPopup, copyText } from '@renderer/components/kit'
import type { MessageListActions, MessageListItem } from '@renderer/components/message-list'
import { CitationsPanel } from '@renderer/components/message/citations/CitationCards'
import type { CitationRecord } from '@renderer/components/message/citations/record'
import i18n from '@renderer/i18n'
import { readConversationName } from '@renderer/services/conversationName'
import { telling } from '@renderer/services/tellFailure'

import {
  type Destination,
  type ExportedMessage,
  exportMarkdownContentAsFile,
  exportMessageTo,
  exportMessageAsMarkdown,
  getMessageTitle,
  messagesToMarkdown,
  messageToMarkdown,
  saveDocument,
} from '../export'
import { captureMessage } from '../capture/captureConversation'
import type { MessageStore } from './editMessage'
import { messageTranslations } from './MessageTranslations'
import { createOpenErrorDetail } from './openErrorDetail'
import { saveCodeBlock } from './saveCodeBlock'

const exporting = <Args extends unknown[]>(work: (...args: Args) => Promise<unknown>) =>
  telling(work, 'chat.topics.export.failed')

/** What can be done with the content of stored messages, on every page. They tell the user of failures themselves. */
export function createContentActions(messages: MessageStore) {
  /** With what lists leave out. */
  const readWhole = async (item: MessageListItem): Promise<ExportedMessage> => ({
    ...item,
    parts: await messages.read(item.id),
  })
  const sendTo = (destination: Destination) =>
    exporting(async (item: MessageListItem) =>
      exportMessageTo(destination, await readWhole(item), () => readNameOfPlace(item)),
    )
  return {
    saveCodeBlock: (block) => saveCodeBlock(block, messages),
    translateMessage: (messageId, language, text) =>
      messageTranslations.translate(messageId, language, text, messages),
    abortMessageTranslation: messageTranslations.abort,
    removeMessageTranslation: (messageId) => messageTranslations.remove(messageId, messages),
    openErrorDetail: createOpenErrorDetail(messages),
    exportMessageAsMarkdown: exporting(async (item: MessageListItem, includesReasoning?: boolean) =>
      exportMessageAsMarkdown(await readWhole(item), includesReasoning),
    ),
    exportMessageAsImage: exporting(async (item: MessageListItem) => {
      const message = await readWhole(item)
      await captureMessage(item, message.parts, await getMessageTitle(message))
    }),
    exportToWord: exporting(async (item: MessageListItem) => {
      const message = await readWhole(item)
      const [markdown, fileName] = await Promise.all([messageToMarkdown(message), getMessageTitle(message)])
      await saveDocument('export.word.from_markdown', { markdown, fileName })
    }),
    exportToNotes: sendTo('notes'),
    saveToKnowledge: sendTo('knowledge'),
    exportToNotion: sendTo('notion'),
    exportToYuque: sendTo('yuque'),
    exportToObsidian: sendTo('obsidian'),
    exportToJoplin: sendTo('joplin'),
    exportToSiyuan: sendTo('siyuan'),
    saveMessages: async (chosen) =>
      exportMarkdownContentAsFile(await getMessageTitle(chosen[0]!), await messagesToMarkdown(chosen)),
    openCitationsPanel,
  } satisfies MessageListActions
}

function readNameOfPlace({ topicId }: MessageListItem): Promise<string> {
  const sessionId = extractAgentSessionId(topicId)
  return sessionId ? readConversationName('agents', sessionId) : readConversationName('assistants', topicId)
}

export const openCitationsPanel: NonNullable<MessageListActions['openCitationsPanel']> = ({ citations }) =>
  void ContentPopup.show({
    title: i18n.t('message.citations'),
    content: <CitationsPanel citations={citations as CitationRecord[]} copyText={copyText} />,
  })
