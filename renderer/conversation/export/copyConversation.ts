import { toast } from '@renderer/components/kit'
import { markdownToPlainDocument } from '@renderer/components/message/markdown/source/markdownToPlainText'
import { getComposerTextFromMessage } from '@renderer/components/composer/clipboard'
import i18n from '@renderer/i18n'
import { tellFailure } from '@renderer/services/tellFailure'

import { type ExportedMessage, getMainTextContent } from './messageMarkdown'
import { getTopicMessagesForExport, topicToMarkdown } from './saveMarkdown'

/** What was said, without any formatting of the answers. */
export function conversationToPlainText(title: string, messages: readonly ExportedMessage[]): string {
  const texts = messages.map((message) => {
    const text = getComposerTextFromMessage(message, getMainTextContent(message))
    return message.role === 'user' ? `User:\n${text.trim()}` : `Assistant:\n${markdownToPlainDocument(text)}`
  })
  return [title, ...texts].join('\n\n')
}

interface CopiedTopic {
  id: string
  name: string
}

async function copyTopic({ id: topicId }: CopiedTopic, toText: () => Promise<string>): Promise<void> {
  try {
    await navigator.clipboard.writeText(await toText())
    toast.success(i18n.t('message.copy.success'))
  } catch (error) {
    tellFailure(error, 'common.copy_failed', 'Failed to copy a topic', { topicId })
  }
}

export const copyTopicAsMarkdown = (topic: CopiedTopic): Promise<void> =>
  copyTopic(topic, () => topicToMarkdown(topic))

export const copyTopicAsPlainText = (topic: CopiedTopic): Promise<void> =>
  copyTopic(topic, async () => conversationToPlainText(topic.name, await getTopicMessagesForExport(topic.id)))
