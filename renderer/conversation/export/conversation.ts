import { copyBy } from '@renderer/components/kit'
import { getComposerTextFromMessage } from '@renderer/components/composer/clipboard'
import { withListedSources } from '@renderer/components/message/citations/formatCitations'
import { markdownToPlainDocument } from '@renderer/components/message/markdown/source/markdownToPlainText'
import i18n from '@renderer/i18n'

import { type ExportedMessage, getMainTextContent, hasContent, messagesToMarkdown } from './messageMarkdown'
import { saveMarkdown } from './saveMarkdown'

/** A chat or a session of an agent, as every export takes it. */
export interface ExportedConversation {
  name: string
  /** Oldest first. */
  getMessages: () => Promise<readonly ExportedMessage[]>
}

export async function conversationToMarkdown(
  { name, getMessages }: ExportedConversation,
  includesReasoning = false,
): Promise<string> {
  const markdown = await messagesToMarkdown(await getMessages(), includesReasoning)
  return `# ${name}\n\n${markdown}`.trimEnd()
}

/** What was said, without any formatting of the answers. */
async function conversationToPlainText({ name, getMessages }: ExportedConversation): Promise<string> {
  const told = (await getMessages()).filter((message) => hasContent(message))
  const texts = told.map((message) => {
    const text = getComposerTextFromMessage(message, getMainTextContent(message))
    if (message.role === 'user') return `${i18n.t('common.user')}:\n${text.trim()}`
    const answer = withListedSources(text, message.parts)
    return `${i18n.t('common.assistant')}:\n${markdownToPlainDocument(answer)}`
  })
  return [name, ...texts].join('\n\n')
}

const TEXTS = { markdown: conversationToMarkdown, plainText: conversationToPlainText }

export const copyConversation = (
  conversation: ExportedConversation,
  form: keyof typeof TEXTS,
): Promise<boolean> => copyBy(async () => navigator.clipboard.writeText(await TEXTS[form](conversation)))

export const saveConversation = (
  conversation: ExportedConversation,
  includesReasoning?: boolean,
): Promise<void> =>
  saveMarkdown(
    { title: conversation.name, markdown: () => conversationToMarkdown(conversation, includesReasoning) },
    'Failed to export topic as markdown:',
  )
