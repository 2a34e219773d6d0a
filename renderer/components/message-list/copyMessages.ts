import type { MessagePart } from '@shared/data/message'
import { renameFootnotes } from '@shared/markdown/footnotes'
import { writeAnswer } from '@shared/markdown/keepLines'

import { createComposerRichClipboardContentFromPartGroups } from '@renderer/components/composer/clipboard'
import { withListedSources } from '@renderer/components/message/citations/formatCitations'
import { embedPicture, markdownToPlainHtml } from '@renderer/components/message/markdown/copyMarkdown'
import { findPictures, PAINTED_PICTURE } from '@renderer/components/message/paintedPictures'

import { textOf } from './textOf'
import type { MessageListActions, MessageListItem } from './types'

type SaidMessage = Pick<MessageListItem, 'role'> & { parts: readonly MessagePart[] }

/**
 * What was said in these messages: as text, and formatted for mails and documents. The tokens of a question come along
 * where the target knows them.
 */
export async function copyMessages(
  asked: readonly SaidMessage[],
  { copyText, copyRichContent }: MessageListActions,
): Promise<unknown> {
  const footnotes = new Set<string>()
  const messages = asked.map((message) =>
    message.role === 'assistant' ? withSources(message, footnotes) : message,
  )
  const groups = messages.map(({ parts }) => parts)
  const rich = copyRichContent && createComposerRichClipboardContentFromPartGroups(groups, '\n\n')
  const texts = groups.map((parts) => textOf(parts).trim()).filter(Boolean)
  const plainText = rich?.plainText ?? texts.join('\n\n')
  if (!plainText) return
  if (!copyRichContent || !messages.some(({ role }) => role === 'assistant')) {
    return rich ? copyRichContent?.(rich) : copyText?.(plainText)
  }
  const html = await Promise.all(
    messages.map(async ({ role, parts }, index) => {
      if (role !== 'assistant') return toParagraphs(asReadable(parts))
      const pictures = [...(await findPictures(asked[index]!.parts)).values()].flat()
      const text = await markdownToPlainHtml(writeAnswer(textOf(parts)))
      return [...(await Promise.all(pictures.map(toPicture))), text].join('')
    }),
  )
  await copyRichContent({ ...rich, plainText, html: html.join('\n') })
}

/** With the names of its tokens, as its reader sees them. */
export const asReadable = (parts: readonly MessagePart[]): string =>
  createComposerRichClipboardContentFromPartGroups([parts], '')?.plainText ?? textOf(parts)

function withSources({ role, parts }: SaidMessage, footnotes: Set<string>): SaidMessage {
  const text = renameFootnotes(withListedSources(textOf(parts), parts), footnotes)
  return { role, parts: [{ type: 'text', text }] }
}

/** Mails and documents get the picture itself, notes the place where it is kept. */
async function toPicture({ name, url }: { name: string; url: string }): Promise<string> {
  const image = document.createElement('img')
  image.alt = name
  if (!url.startsWith('data:')) image.setAttribute(PAINTED_PICTURE, url)
  if (url.startsWith('file:')) await embedPicture(image, url)
  else image.setAttribute('src', url)
  return `<p>${image.outerHTML}</p>`
}

/** A question is no Markdown: its signs mean themselves. */
function toParagraphs(text: string): string {
  const element = document.createElement('div')
  element.textContent = text.trim()
  return `<p>${element.innerHTML.replaceAll(/\r\n?|\n/g, '<br>')}</p>`
}
