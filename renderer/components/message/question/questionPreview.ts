import type { MessagePart } from '@shared/data/message'
import { cutAtWord } from '@shared/utils/cutAtWord'

/** Blank ones don't count. */
const PREVIEW_LINES = 10
/** A pasted text may be one line. */
const PREVIEW_LENGTH = 1000

/** The parts of a question with the beginning of their texts, or the very same list when nothing is that long. */
export function previewQuestion(parts: MessagePart[]): MessagePart[] {
  const preview = parts.map((part) => {
    if (part.type !== 'text') return part
    const { content, isTruncated } = buildUserMessageTextPreview(part.text)
    return isTruncated ? { ...part, text: content } : part
  })
  return preview.every((part, index) => part === parts[index]) ? parts : preview
}

export function buildUserMessageTextPreview(text: string): { content: string; isTruncated: boolean } {
  // Each match goes from the first visible character of a line to its end.
  const line = /\S[^\r\n]*/g
  let end = 0
  for (let count = 0; count < PREVIEW_LINES && line.test(text); count += 1) end = line.lastIndex
  const isLonger = line.lastIndex > 0 && line.test(text)
  const content = cutAtWord(isLonger ? text.slice(0, end) : text, PREVIEW_LENGTH)
  return { content, isTruncated: isLonger || content.length < text.trimEnd().length }
}
