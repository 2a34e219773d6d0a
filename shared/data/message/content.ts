import { withoutSourceMarks } from '../../markdown/sourceMarks'
import { withoutExternalMarks } from './externalText'
import { readZentriMeta } from './meta'
import { KNOWLEDGE_SCOPE_PART_TYPE, type MessagePart, type TextPart } from './parts'
import {
  type ContentMessageRole,
  KnowledgeScopePartDataSchema,
  type MessageRole,
  type MessageStatus,
} from './schemas'

/** What the parts of a message say as a whole. */

const PREVIEW_LENGTH = 50
/** By characters, so that no emoji is cut in half. */
const PREVIEW = new RegExp(`^.{${PREVIEW_LENGTH}}`, 'su')

/** The first text of a message, shortened; "" when it has none. */
export function extractPreview(parts: readonly MessagePart[]): string {
  for (const part of parts) {
    const text = previewTextOf(part)
    const preview = typeof text === 'string' ? withoutSourceMarks(text).trim() : ''
    if (preview) return truncatePreview(preview)
  }
  return ''
}

export function truncatePreview(text: string): string {
  const [preview] = PREVIEW.exec(text) ?? [text]
  return preview.length === text.length ? text : `${preview}…`
}

function previewTextOf(part: MessagePart): unknown {
  switch (part.type) {
    case 'text':
      return getShownText(part)
    case 'data-code':
    case 'data-translation':
      return part.data?.content
    case 'data-compact':
      return typeof part.data?.content === 'string' ? part.data.content : part.data?.compactedContent
    case 'data-error':
      return part.data?.message
    default:
      return undefined
  }
}

/** The text with the names of its tokens, where the model reads what they stand for: a whole conversation, perhaps. */
export function getShownText(part: TextPart): string {
  const tokens = readZentriMeta(part)?.composer?.tokens ?? []
  let text = ''
  let end = 0
  for (const { textOffset, promptText = '', label } of tokens.toSorted(
    (a, b) => a.textOffset - b.textOffset,
  )) {
    if (textOffset < end || !part.text.startsWith(promptText, textOffset)) continue
    text += part.text.slice(end, textOffset) + label
    end = textOffset + promptText.length
  }
  return withoutExternalMarks(text + part.text.slice(end))
}

/** The knowledge bases in scope for a turn; undefined when its user message names none. */
export function getKnowledgeBaseIdsFromParts(parts: readonly MessagePart[]): string[] | undefined {
  for (const part of parts.toReversed()) {
    if (part.type !== KNOWLEDGE_SCOPE_PART_TYPE) continue
    const scope = KnowledgeScopePartDataSchema.safeParse(part.data)
    if (scope.success) return [...new Set(scope.data.baseIds)]
  }
  return undefined
}

/** A user message that still waits for its text, as a reserved branch does. */
export function isBlankUserTurn(message: {
  role: string
  status?: MessageStatus
  parts: readonly MessagePart[]
}): boolean {
  if (message.role !== 'user' || (message.status ?? 'success') !== 'success') return false
  return message.parts.every((part) => part.type === 'text' && !part.text?.trim())
}

/** The side of the conversation that a stored role belongs to. */
export function toContentRole(role: MessageRole): ContentMessageRole {
  return role === 'root' ? 'system' : role
}
