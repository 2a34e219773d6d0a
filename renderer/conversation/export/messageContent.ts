import type { FileMetadata } from '@shared/data/file'
import {
  filePartToMetadata,
  getParts,
  getToolNameFromPart,
  isToolPart,
  type MessagePart,
  type ToolPart,
} from '@shared/data/message'

import { withoutSourceMarks } from '@shared/markdown/sourceMarks'

import i18n from '@renderer/i18n'

import type { ExportedMessage } from './messageMarkdown'

/** What a message can hold, to choose what of it is taken along. */
export const CONTENT_TYPES = {
  TEXT: 'text',
  CODE: 'code',
  THINKING: 'thinking',
  ERROR: 'error',
  TRANSLATION: 'translation',
  IMAGES: 'images',
  FILE: 'file',
  TOOL_USE: 'tool_use',
} as const
export type ContentType = (typeof CONTENT_TYPES)[keyof typeof CONTENT_TYPES]

type ContentMessage = Pick<ExportedMessage, 'id' | 'role' | 'parts'>

const COUNTED = {
  text: 'text',
  code: 'code',
  thinking: 'thinking',
  error: 'errors',
  translation: 'translations',
  images: 'images',
  file: 'files',
  tool_use: 'tools',
} as const satisfies Record<ContentType, string>

const NOTHING = {
  text: 0,
  code: 0,
  thinking: 0,
  images: 0,
  files: 0,
  tools: 0,
  citations: 0,
  translations: 0,
  errors: 0,
}
type ContentStats = typeof NOTHING

/** The kind of a part, unless there is nothing in it. */
function findContentType(part: MessagePart): ContentType | undefined {
  if (isToolPart(part.type)) return CONTENT_TYPES.TOOL_USE
  switch (part.type) {
    case 'text':
      return part.text?.trim() ? CONTENT_TYPES.TEXT : undefined
    case 'reasoning':
      return CONTENT_TYPES.THINKING
    case 'data-code':
      return part.data?.content?.trim() ? CONTENT_TYPES.CODE : undefined
    case 'data-error':
      return CONTENT_TYPES.ERROR
    case 'data-translation':
      return CONTENT_TYPES.TRANSLATION
    case 'file':
      if (part.mediaType?.startsWith('image/')) return CONTENT_TYPES.IMAGES
      return part.url ? CONTENT_TYPES.FILE : undefined
    default:
      return undefined
  }
}

export function analyzeMessagesContent(
  messages: readonly ContentMessage[],
): ContentStats & { messages: number } {
  const stats = { ...NOTHING, messages: messages.length }
  for (const part of messages.flatMap(getParts)) {
    const type = findContentType(part)
    if (type) stats[COUNTED[type]] += 1
  }
  return stats
}

export const countOf = (stats: ContentStats, type: ContentType): number => stats[COUNTED[type]]

/** The text of one part; empty when its kind isn't wanted. */
export function processTextlikePart(
  part: MessagePart,
  index: number,
  messageId: string | undefined,
  selectedTypes: ReadonlySet<ContentType>,
): string {
  const type = findContentType(part)
  if (!type || !selectedTypes.has(type)) return ''
  const id = `${messageId}-part-${index}`
  if (isToolPart(part.type)) {
    const call = part as ToolPart
    const told = { id: call.toolCallId || id, name: getToolNameFromPart(call) }
    return `<tool>\n${JSON.stringify(told, null, 2)}\n</tool>`
  }
  switch (part.type) {
    case 'text':
      return withoutSourceMarks(part.text)
    case 'data-code':
      return part.data.content
    case 'reasoning':
      return `<think>\n${part.text ?? ''}\n</think>`
    case 'data-error':
      return `<error>\n${describeError(part.data)}\n</error>`
    case 'data-translation': {
      const { targetLanguage = '', content = '' } = part.data ?? {}
      return `<translation target="${targetLanguage}">\n${content}\n</translation>`
    }
    case 'file': {
      const tag = type === CONTENT_TYPES.IMAGES ? 'image' : 'file'
      if (!part.url) return `<${tag} id="${id}" />`
      return `<${tag} id="${id}" filename="${part.filename ?? ''}" type="${part.mediaType ?? ''}" />`
    }
    default:
      return ''
  }
}

const UNKNOWN_ERROR = 'Error occurred'

function describeError(
  data: { name?: unknown; message?: unknown; code?: unknown; stack?: unknown } | undefined,
) {
  if (!data) return UNKNOWN_ERROR
  const { name, message, code, stack } = data
  return JSON.stringify({ name: name ?? undefined, message: message ?? code ?? UNKNOWN_ERROR, stack })
}

interface ProcessedContent {
  text: string
  files: FileMetadata[]
}

export function processMessageContent(
  message: ContentMessage,
  selectedTypes: readonly ContentType[],
): ProcessedContent {
  const selected = new Set(selectedTypes)
  const parts = getParts(message)
  const texts = parts.map((part, index) => processTextlikePart(part, index, message.id, selected))
  return {
    text: texts.filter((text) => text.trim()).join('\n\n'),
    files: selected.has(CONTENT_TYPES.FILE)
      ? parts.flatMap((part) => (part.type === 'file' ? (filePartToMetadata(part) ?? []) : []))
      : [],
  }
}

export function processMessagesContent(
  title: string,
  messages: readonly ContentMessage[],
  selectedTypes: readonly ContentType[],
): ProcessedContent {
  const processed = messages.map((message) => ({
    speaker: i18n.t(message.role === 'user' ? 'common.you' : 'common.assistant'),
    ...processMessageContent(message, selectedTypes),
  }))
  const blocks = processed
    .filter(({ text }) => text.trim())
    .map(({ speaker, text }) => `## ${speaker}：\n\n${text}`)
  const heading = selectedTypes.includes(CONTENT_TYPES.TEXT) ? [`# ${title}`] : []
  return {
    text: [...heading, ...blocks].join('\n\n---\n\n'),
    files: processed.flatMap(({ files }) => files),
  }
}
