import { readFile } from 'node:fs/promises'
import path from 'node:path'
import { fileURLToPath } from 'node:url'

import type { ChatMessage } from '@shared/ai/chat'
import { textExts } from '@shared/data/file'
import { type FilePart, type MessagePart, readZentriMeta } from '@shared/data/message'
import { decodeIfPossible } from '@shared/utils/decodeIfPossible'

import { application } from '../../../core/application'
import { loggerService } from '../../../core/logger'
import { DocumentError } from '../../../files/documents/readDocument'
import { extensionOf } from '../../../core/mimeTypes'
import type { QuorDocumentUpload } from '../../providers/request/documents'
import type { FileAttachmentRef } from '../../tools/requestContext'
import { escapeAttribute } from '../markup'
import type { NativeFileSupport } from '../mediaSupport'
import { parseDataUrl } from './dataUrl'
import type { PictureLimits } from '../../../files/pictures/fitPicture'
import { countPdfPages } from '../../context/pdfPages'
import { extractDocumentText, textOfBytes } from './documentText'
import { uploadQuorTempDocument } from './documentUpload'
import { fitPicturePart, pictureLimitsFor } from './pictures'

const logger = loggerService.withContext('Attachments')

/** The stored files of a conversation, each under a name of its own, for the tools that read them. */
export function collectFileAttachments(messages: readonly ChatMessage[] = []): FileAttachmentRef[] {
  const handles = new Set<string>()
  return messages
    .flatMap((message) => message.parts.filter((part) => part.type === 'file'))
    .flatMap((part) => {
      const fileEntryId = readZentriMeta(part)?.fileEntryId
      if (!fileEntryId) return []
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

interface PrepareOptions {
  nativeSupport: NativeFileSupport
  /** The messages are the user's own stored ones: the files that they name are meant. */
  mayReadLocalFiles: boolean
  /** The names under which the model may ask for more of a file. */
  attachments?: readonly FileAttachmentRef[]
  /** Where PDF files go ahead of the request; absent: they go along with it. */
  documentUpload?: QuorDocumentUpload
  /** The model can ask for the rest of a file that is cut. */
  canReadFiles?: boolean
  /** The model can have pictures changed, and has to name them for that. */
  canEditPictures?: boolean
  signal?: AbortSignal
}

/** The conversation with its files in a form that the model can take: as they are, as text, or as a note. */
export async function prepareChatMessages(
  messages: readonly ChatMessage[],
  options: PrepareOptions,
): Promise<ChatMessage[]> {
  const kinds = messages.flatMap(({ parts }) =>
    parts.flatMap((part) => (part.type === 'file' ? kindOf(part) : [])),
  )
  const hasPdf = options.nativeSupport.pdf && kinds.includes('pdf')
  const pictureLimits = pictureLimitsFor(kinds.filter((kind) => kind === 'image').length, hasPdf)
  const prepared = await Promise.all(
    messages.map(async (message) => {
      if (!message.parts.some((part) => part.type === 'file')) return message
      const parts = await Promise.all(
        message.parts.map(async (part) =>
          part.type === 'file'
            ? [...namePicture(part, options), await prepareFile(part, { ...options, pictureLimits })]
            : part,
        ),
      )
      return { ...message, parts: parts.flat() }
    }),
  )
  return limitPdfs(prepared, options)
}

function namePicture(part: FilePart, { canEditPictures, mayReadLocalFiles }: PrepareOptions): MessagePart[] {
  const id = readZentriMeta(part)?.fileEntryId
  if (!canEditPictures || !mayReadLocalFiles || !id || kindOf(part) !== 'image') return []
  return [note(`The FileEntry id of the picture "${part.filename ?? 'file'}" is ${id}.`)]
}

/** The documents of a message as the model gets them. Pictures and recordings stay where they lie. */
export async function prepareDocuments(message: ChatMessage, options: PrepareOptions): Promise<ChatMessage> {
  const isDocument = (part: MessagePart): part is FilePart =>
    part.type === 'file' && !['image', 'audio', 'video'].includes(kindOf(part))
  if (!message.parts.some(isDocument)) return message
  const parts = message.parts.map((part) => (isDocument(part) ? prepareFile(part, options) : part))
  const [prepared] = await limitPdfs([{ ...message, parts: await Promise.all(parts) }], options)
  return prepared!
}

async function prepareFile(
  part: FilePart,
  { pictureLimits = pictureLimitsFor(1), ...options }: PrepareOptions & { pictureLimits?: PictureLimits },
): Promise<MessagePart> {
  const { nativeSupport, mayReadLocalFiles, documentUpload, signal } = options
  const name = part.filename ?? 'file'
  signal?.throwIfAborted()
  const kind = kindOf(part)
  if (kind === 'image' && !nativeSupport.image) {
    const text = await ocrNonVisionImage(mayReadLocalFiles && readZentriMeta(part)?.fileEntryId, signal)
    if (text) return note(`<text-of-picture name="${escapeAttribute(name)}">\n${text}\n</text-of-picture>`)
  }
  if (kind === 'text' || kind === 'other' || (kind === 'pdf' && !nativeSupport.pdf))
    return describeAsText(part, name, options)
  const isTaken = nativeSupport.takes?.test(part.mediaType) ?? true
  // A model without eyes gets a note in place of a picture without words when its prompt is built.
  if ((kind === 'audio' || kind === 'video') && !(nativeSupport[kind] && isTaken))
    return note(`This model can't process the attached ${kind} file "${name}".`)

  const load = async () => materialize(part, mayReadLocalFiles)
  const missing = `The attached file "${name}" is not available.`
  if (kind === 'image' && nativeSupport.image && !(nativeSupport.takes && isTaken)) {
    const fileEntryId = mayReadLocalFiles ? readZentriMeta(part)?.fileEntryId : undefined
    const picture = await fitPicturePart({ limits: pictureLimits, fileEntryId }, load)
    if (picture) return { ...part, ...picture }
    const tooOdd = `The attached picture "${name}" is of a kind or size that models can't see.`
    return note(picture === null ? tooOdd : missing)
  }
  const file = await load()
  if (!file) return note(missing)
  return kind === 'pdf' && documentUpload && file.url.startsWith('data:')
    ? uploadQuorTempDocument(file, documentUpload, signal)
    : file
}

/** In Base64, of the 32 MB that a request may have. */
const MAX_PDF_LENGTH = 20_000_000

/** PDF files for which the request has no room go as text, the later ones first: services keep what they have read. */
async function limitPdfs(messages: readonly ChatMessage[], options: PrepareOptions): Promise<ChatMessage[]> {
  const { maxPdfPages = Infinity } = options.nativeSupport
  let [length, pages] = [0, 0]
  const limit = (part: MessagePart): MessagePart | Promise<MessagePart> => {
    if (part.type !== 'file' || !part.url.startsWith('data:') || kindOf(part) !== 'pdf') return part
    const lengthWith = length + part.url.length
    const pagesWith = pages + countPdfPages(part.url.slice(part.url.indexOf(',') + 1))
    if (lengthWith > MAX_PDF_LENGTH || pagesWith > maxPdfPages)
      return describeAsText(part, part.filename ?? 'file', options)
    ;[length, pages] = [lengthWith, pagesWith]
    return part
  }
  return Promise.all(
    messages.map(async (message) => {
      const parts = message.parts.map(limit)
      const isChanged = parts.some((part) => part instanceof Promise)
      return isChanged ? { ...message, parts: await Promise.all(parts) } : message
    }),
  )
}

/** The words in a picture, for a model that can't see it. */
async function ocrNonVisionImage(
  entryId: string | false | undefined,
  signal?: AbortSignal,
): Promise<string | null> {
  if (!entryId) return null
  try {
    const text = await application.get('FileProcessingService').ocrImage({ kind: 'entry', entryId }, signal)
    return text.trim() || null
  } catch (error) {
    signal?.throwIfAborted()
    logger.warn('OCR unavailable or failed; forwarding the native image instead', { entryId }, error)
    return null
  }
}

async function describeAsText(part: FilePart, name: string, options: PrepareOptions): Promise<MessagePart> {
  const { mayReadLocalFiles, attachments = [], canReadFiles = false, signal } = options
  const fileEntryId = mayReadLocalFiles ? readZentriMeta(part)?.fileEntryId : undefined
  const handle = attachments.find((file) => file.fileEntryId === fileEntryId)?.handle
  let text: string | null
  try {
    text = await readText(part, fileEntryId, options)
  } catch (error) {
    signal?.throwIfAborted()
    if (error instanceof DocumentError)
      return note(`Cannot read the attached file "${name}": ${error.message}`)
    logger.warn('Failed to read an attached file', { name }, error)
    return note(`The attached file "${name}" is not available.`)
  }
  if (text === null) return note(`Cannot read the attached file "${name}" as text (unsupported file type).`)
  if (!text.trim()) {
    const reason = kindOf(part) === 'text' ? '' : ' Its pages may be pictures.'
    return note(`The attached file "${name}" has no text in it.${reason}`)
  }
  const shown = capInlineText(handle ?? name, text, canReadFiles && handle !== undefined)
  return note(`<attached-file name="${escapeAttribute(handle ?? name)}">\n${shown}\n</attached-file>`)
}

const note = (text: string): MessagePart => ({ type: 'text', text })

const TEXT_TYPES = /^text\/|[/+](?:json|xml|yaml|x-yaml|javascript|typescript|toml|sql|x-sh)$/

function kindOf({
  mediaType,
  filename = '',
}: FilePart): 'image' | 'audio' | 'video' | 'pdf' | 'text' | 'other' {
  // Models read it as it was written; services refuse it as a picture.
  if (mediaType === 'image/svg+xml') return 'text'
  const media = /^(image|audio|video)\b/.exec(mediaType)?.[1]
  if (media) return media as 'image'
  if (mediaType === 'application/pdf') return 'pdf'
  const isText = TEXT_TYPES.test(mediaType) || textExts.includes(path.extname(filename).toLowerCase())
  return isText ? 'text' : 'other'
}

// ---- reading ------------------------------------------------------------------------------------------------------

/** Null for what holds no text. The stored file counts; its address is where it lay when the message was sent. */
async function readText(
  part: FilePart,
  fileEntryId: string | undefined,
  { mayReadLocalFiles, signal }: PrepareOptions,
): Promise<string | null> {
  if (fileEntryId && application.get('FileManager').findById(fileEntryId)) {
    return extractDocumentText(fileEntryId, { signal })
  }
  const extension = path.extname(part.filename ?? '').slice(1)
  if (!part.url.startsWith('file:')) return textOfDataUrl(part, extension, signal)
  if (!mayReadLocalFiles) throw new Error('Only messages of the user may name local files')
  const file = fileURLToPath(part.url)
  return textOfBytes(await readFile(file), extension || path.extname(file).slice(1), signal)
}

function textOfDataUrl({ url, mediaType }: FilePart, extension: string, signal?: AbortSignal) {
  const { isBase64, data } = parseDataUrl(url) ?? {}
  if (data === undefined) return null
  if (!isBase64) return decodeIfPossible(data)
  return textOfBytes(Buffer.from(data, 'base64'), extension || (extensionOf(mediaType) ?? ''), signal)
}

/** With an address that works outside this machine. */
async function materialize(part: FilePart, mayReadLocalFiles: boolean): Promise<FilePart | undefined> {
  const fileEntryId = readZentriMeta(part)?.fileEntryId
  if (fileEntryId && mayReadLocalFiles) {
    try {
      const { content, mime } = await application.get('FileManager').read(fileEntryId, { encoding: 'base64' })
      return { ...part, url: `data:${mime};base64,${content}`, mediaType: mime }
    } catch (error) {
      logger.warn('Failed to inline file from fileEntryId', { fileEntryId }, error)
    }
  }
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
