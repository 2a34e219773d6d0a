import { type MessagePart, readZentriMeta, type TextPart } from '@shared/data/message'
import { isRecord } from '@shared/utils/isRecord'

import { isComposerEditableMessagePart as isEditable } from './messageParts'

/** Whether an answer can be edited in place: one run of texts and then files, from which an edit would take nothing. */
export function canEditAssistantMessageParts(parts: readonly MessagePart[]): boolean {
  const shown = parts.filter((part) => part.type !== 'data-translation')
  const start = shown.findIndex(isEditable)
  const run = shown.slice(start, findEnd(shown, start))
  const texts = run.filter((part) => part.type === 'text')
  return (
    start >= 0 &&
    !shown.slice(start + run.length).some(isEditable) &&
    run.findLastIndex((part) => part.type === 'text') < texts.length &&
    texts.some((part) => part.text.trim() !== '') &&
    !texts.some((part) => hasUnroundtrippableTextMetadata(part, texts.length))
  )
}

function findEnd(parts: readonly MessagePart[], start: number): number {
  const end = parts.findIndex((part, index) => index > start && !isEditable(part))
  return end < 0 ? parts.length : end
}

/** Whether a text carries something that an edit would lose, such as its sources. */
function hasUnroundtrippableTextMetadata(part: TextPart, textPartCount: number): boolean {
  const metadata: unknown = part.providerMetadata
  if (metadata === undefined) return false
  if (!isRecord(metadata) || Object.keys(metadata).some((key) => key !== 'zentri')) return true
  const own = metadata['zentri']
  if (own === undefined) return false
  if (!isRecord(own)) return true
  return !Object.entries(own).every(([key, value]) => {
    if (key === 'references') return Array.isArray(value) && value.length === 0
    return key === 'composer' && textPartCount === 1 && readZentriMeta(part)?.composer !== undefined
  })
}
