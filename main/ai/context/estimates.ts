import type { ModelMessage } from 'ai'

import { estimateTokenCount } from '@shared/ai/tokenEstimate'
import { type MessagePart, isPersistedToolOutput, isToolUIPart } from '@shared/data/message'

import { dataText, type HistoryMessage } from '../requests/messages/history'
import { countPdfPages } from './pdfPages'

/** How much of a window something takes. One way of counting for all, so that their figures can be compared. */

/** What models make of one picture or recording. */
const MEDIA_TOKENS = 1000
/** What services at most make of a page of a document, with its text and as a picture; for Gemini it is far less. */
const PAGE_TOKENS = 2000
/** Of the Base64 text of a document. Where its pages are large pictures, that says too much. */
const CHARS_PER_DOCUMENT_TOKEN = 20
/** What is left in the conversation of an output that is put aside. */
const ENVELOPE_TOKENS = 900
/** For the role and what stands around a message. */
const MESSAGE_TOKENS = 4

function estimateFile(mediaType: string | undefined, url: string): number {
  if (mediaType !== 'application/pdf') return MEDIA_TOKENS
  const data = url.slice(url.indexOf(',') + 1)
  const most = (countPdfPages(data) || Infinity) * PAGE_TOKENS
  return Math.max(MEDIA_TOKENS, Math.min(most, Math.ceil(data.length / CHARS_PER_DOCUMENT_TOKEN)))
}

const estimateJson = (value: unknown): number => estimateTokenCount(JSON.stringify(value) ?? '')

export const estimateObject = (messages: readonly HistoryMessage[]): number =>
  messages.reduce((sum, message) => sum + estimateHistoryMessage(message), 0)

export function estimateHistoryMessage(message: HistoryMessage): number {
  const { content, tool_calls = [], attachments = [], thinking } = message
  const calls = tool_calls.map(({ function: { name, arguments: input } }) => name + input)
  const files = attachments.reduce(
    (sum, { mediaType, data }) => sum + estimateFile(mediaType, data),
    MESSAGE_TOKENS,
  )
  return [content, thinking?.thinking ?? '', ...calls].reduce(
    (sum, text) => sum + estimateTokenCount(text),
    files,
  )
}

interface SdkPart {
  type: string
  text?: string
  input?: unknown
  output?: { value?: unknown }
  mediaType?: string
  data?: unknown
}

/** Outputs longer than the limit count as what is sent in their place. */
export function estimateMessageTokens({ content }: ModelMessage, outputLimit = Infinity): number {
  if (typeof content === 'string') return MESSAGE_TOKENS + estimateTokenCount(content)
  const parts = content as readonly SdkPart[]
  return parts.reduce((sum, part) => sum + estimatePart(part, outputLimit), MESSAGE_TOKENS)
}

function estimatePart({ type, text, input, output, mediaType, data }: SdkPart, outputLimit: number): number {
  if (type === 'text' || type === 'reasoning') return estimateTokenCount(text ?? '')
  if (type === 'tool-call') return estimateJson(input)
  if (type === 'tool-result') return estimateOutput(output?.value, outputLimit)
  if (type !== 'file' && type !== 'image') return 0
  return estimateFile(mediaType, dataText(data))
}

function estimateOutput(value: unknown, limit = Infinity): number {
  const text = typeof value === 'string' ? value : (JSON.stringify(value) ?? '')
  return text.length > limit ? ENVELOPE_TOKENS : estimateTokenCount(text)
}

/** Of a stored message. */
export function estimatePartsTokens(parts: readonly MessagePart[]): number {
  return parts.reduce((sum, part) => {
    if (part.type === 'text' || part.type === 'reasoning') return sum + estimateTokenCount(part.text)
    if (part.type === 'file') return sum + estimateFile(part.mediaType, part.url)
    if (!isToolUIPart(part)) return sum
    const { input, output } = part as { input?: unknown; output?: unknown }
    const result = isPersistedToolOutput(output) ? ENVELOPE_TOKENS : estimateOutput(output)
    return sum + estimateJson(input) + result
  }, MESSAGE_TOKENS)
}
