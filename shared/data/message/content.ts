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

/** In characters. */

const PREVIEW_LENGTH = 50
/** Counts whole characters, so that no emoji is cut in half. */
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

/**
 * Text of a part as the user sees it: each token is shown by its name, not by the text that the model reads for it,
 * which may be a whole conversation.
 */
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

/** Ids of the knowledge bases that a turn may search; undefined when its user message selects none. */
export function getKnowledgeBaseIdsFromParts(parts: readonly MessagePart[]): string[] | undefined {
  for (const part of parts.toReversed()) {
    if (part.type !== KNOWLEDGE_SCOPE_PART_TYPE) continue
    const scope = KnowledgeScopePartDataSchema.safeParse(part.data)
    if (scope.success) return [...new Set(scope.data.baseIds)]
  }
  return undefined
}

/** Whether a user message still waits for its text, as in a reserved branch. */
export function isBlankUserTurn(message: {
  role: string
  status?: MessageStatus
  parts: readonly MessagePart[]
}): boolean {
  if (message.role !== 'user' || (message.status ?? 'success') !== 'success') return false
  return message.parts.every((part) => part.type === 'text' && !part.text?.trim())
}

/** The role of a stored message as content; the hidden root counts as "system". */
export function toContentRole(role: MessageRole): ContentMessageRole {
  return role === 'root' ? 'system' : role
}
