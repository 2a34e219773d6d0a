import { type ComposerMessageSnapshot, type MessagePart, readZentriMeta } from '@shared/data/message'
import { cutAtWord } from '@shared/utils/cutAtWord'

import {
  getDisplayComposerTokens,
  splitAtComposerTokens,
} from '@renderer/components/composer/tokens/messageTokens'

/** Blank ones don't count. */
const PREVIEW_LINES = 10
/** A pasted text may be one line. */
const PREVIEW_LENGTH = 1000

/** The parts of a question with the beginning of their texts, or the very same list when nothing is that long. */
export function previewQuestion(parts: MessagePart[]): MessagePart[] {
  const preview = parts.map((part) => {
    if (part.type !== 'text') return part
    const { content, isTruncated } = buildUserMessagePreview(part.text, readZentriMeta(part)?.composer)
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

/** What a reader sees: each token counts as one character, wherever its own text is long or has many lines. */
function buildUserMessagePreview(
  text: string,
  snapshot: ComposerMessageSnapshot | undefined,
): { content: string; isTruncated: boolean } {
  if (!snapshot) return buildUserMessageTextPreview(text)
  const { content: seen, rawOffsets } = buildComposerTokenPreviewProjection(text, snapshot)
  const { content, isTruncated } = buildUserMessageTextPreview(seen)
  return isTruncated
    ? { content: text.slice(0, rawOffsets[content.length]), isTruncated }
    : { content: text, isTruncated }
}

/** Stands for a token. */
const TOKEN = '\uFFFC'

/** `rawOffsets` tells for each place in the seen text where it is in the real one. */
function buildComposerTokenPreviewProjection(
  text: string,
  snapshot: ComposerMessageSnapshot,
): { content: string; rawOffsets: number[] } {
  let content = ''
  const rawOffsets = [0]
  for (const stretch of splitAtComposerTokens(text, getDisplayComposerTokens(snapshot))) {
    if (stretch.type === 'token') {
      content += TOKEN
      rawOffsets.push(stretch.end)
    } else {
      content += stretch.text
      const start = stretch.end - stretch.text.length
      for (let offset = 1; offset <= stretch.text.length; offset += 1) rawOffsets.push(start + offset)
    }
  }
  return { content, rawOffsets }
}
