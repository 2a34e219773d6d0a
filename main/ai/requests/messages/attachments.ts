import { readFile } from 'node:fs/promises'
import path from 'node:path'
import { fileURLToPath } from 'node:url'

import type { ChatMessage } from '@shared/ai/chat'
import { textExts } from '@shared/data/file'
import { type FilePart, type MessagePart, readZentriMeta } from '@shared/data/message'

import { loggerService } from '../../../core/logger'
import type { QuorDocumentUpload } from '../../providers/request/documents'
import type { FileAttachmentRef } from '../../tools/requestContext'
import { escapeAttribute } from '../markup'
import type { NativeFileSupport } from '../mediaSupport'
import { parseDataUrl } from './dataUrl'
import { uploadQuorTempDocument } from './documentUpload'

const logger = loggerService.withContext('Attachments')

/** The stored files of a conversation, each under a name of its own, for the tools that read them. */
export function collectFileAttachments(messages: readonly ChatMessage[] = []): FileAttachmentRef[] {
  const handles = new Set<string>()
  return messages
    .flatMap((message) => message.parts)
    .flatMap((part) => {
      const fileEntryId = part.type === 'file' ? readZentriMeta(part)?.fileEntryId : undefined
      if (part.type !== 'file' || !fileEntryId) return []
      const displayName = part.filename ?? 'file'
      return { fileEntryId, displayName, handle: uniqueHandle(displayName, handles) }
    })
}

/** "notes.txt", "notes (2).txt" … */
function uniqueHandle(name: string, taken: Set<string>): string {
  const { name: stem, ext } = path.parse(name.trim() || 'file')
  let handle = stem + ext
  for (let count = 2; taken.has(handle); count += 1) handle = `${stem} (${count})${ext}`
  taken.add(handle)
  return handle
}

export interface PrepareOptions {
  nativeSupport: NativeFileSupport
  /** The messages are the user's own stored ones: addresses of local files in them are meant. */
  mayReadLocalFiles: boolean
  /** Where PDF files go ahead of the request; absent: they go along with it. */
  documentUpload?: QuorDocumentUpload
  /** The model can ask for the rest of a file that is cut. */
  canReadFiles?: boolean
  signal?: AbortSignal
}

/** The conversation with its files in a form that the model can take: as they are, as text, or as a note. */
export async function prepareChatMessages(
  messages: readonly ChatMessage[],
  options: PrepareOptions,
): Promise<ChatMessage[]> {
  return Promise.all(
    messages.map(async (message) => {
      if (!message.parts.some((part) => part.type === 'file')) return message
      const parts = await Promise.all(
        message.parts.map((part) => (part.type === 'file' ? prepareFile(part, options) : part)),
      )
      return { ...message, parts }
    }),
  )
}

async function prepareFile(part: FilePart, options: PrepareOptions): Promise<MessagePart> {
  const { nativeSupport, mayReadLocalFiles, documentUpload, canReadFiles = false, signal } = options
  const name = part.filename ?? 'file'
  signal?.throwIfAborted()
  const file = await materialize(part, mayReadLocalFiles)
  if (!file) return note(`The attached file "${name}" is not available.`)

  const kind = kindOf(part)
  if (kind === 'pdf' && nativeSupport.pdf && documentUpload && file.url.startsWith('data:')) {
    return uploadQuorTempDocument(file, documentUpload, signal)
  }
  // A model without eyes gets a note in place of the picture when its prompt is built.
  if (kind === 'image' || (kind !== 'text' && kind !== 'other' && nativeSupport[kind])) return file
  if (kind === 'audio' || kind === 'video') {
    return note(`This model can't process the attached ${kind} file "${name}".`)
  }
  const text = kind === 'text' ? textOf(file.url) : undefined
  if (text === undefined) {
    return note(`Cannot read the attached file "${name}" as text (unsupported file type).`)
  }
  if (!text.trim()) return note(`The attached file "${name}" has no text in it.`)
  const shown = capInlineText(name, text, canReadFiles)
  return note(`<attached-file name="${escapeAttribute(name)}">\n${shown}\n</attached-file>`)
}

const note = (text: string): MessagePart => ({ type: 'text', text })

const TEXT_TYPES = /^text\/|[/+](?:json|xml|yaml|x-yaml|javascript|typescript|toml|sql|x-sh)$/

function kindOf({
  mediaType,
  filename = '',
}: FilePart): 'image' | 'audio' | 'video' | 'pdf' | 'text' | 'other' {
  const media = /^(image|audio|video)\b/.exec(mediaType)?.[1]
  if (media) return media as 'image'
  if (mediaType === 'application/pdf') return 'pdf'
  const isText = TEXT_TYPES.test(mediaType) || textExts.includes(path.extname(filename).toLowerCase())
  return isText ? 'text' : 'other'
}

/** With an address that works outside this machine. */
async function materialize(part: FilePart, mayReadLocalFiles: boolean): Promise<FilePart | undefined> {
  if (!URL.canParse(part.url)) return undefined
  if (!part.url.startsWith('file:')) return part
  if (!mayReadLocalFiles) return undefined
  try {
    const bytes = await readFile(fileURLToPath(part.url))
    return { ...part, url: `data:${part.mediaType};base64,${bytes.toString('base64')}` }
  } catch (error) {
    logger.warn('Failed to inline file:// URL', { url: part.url }, error)
    return undefined
  }
}

function textOf(url: string): string | undefined {
  const { isBase64, data } = parseDataUrl(url) ?? {}
  if (data === undefined) return undefined
  if (isBase64) return Buffer.from(data, 'base64').toString()
  try {
    return decodeURIComponent(data)
  } catch {
    // A lone "%": the text stands there as it is.
    return data
  }
}

const INLINE_LIMIT = 100_000

/** The beginning of a long text, with a word on how much is missing. */
export function capInlineText(
  handle: string,
  text: string,
  canReadFiles: boolean,
  limit = INLINE_LIMIT,
): string {
  if (text.length <= limit) return text
  // Not between the two halves of a character.
  const isSplit = /[\uD800-\uDBFF]/.test(text.charAt(limit - 1))
  const head = text.slice(0, isSplit ? limit - 1 : limit)
  const cut = `[Truncated ${head.length}/${text.length} chars`
  const rest = canReadFiles ? ` — call read_file("${handle}", offset=${head.length}) for the rest.]` : '.]'
  return `${head}\n\n${cut}${rest}`
}
