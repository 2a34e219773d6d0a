import type { Tool } from 'ai'
import { z } from 'zod'

import { FILE_TYPE, getFileTypeByExt } from '@shared/data/file'

import { application } from '../../../core/application'
import { loggerService } from '../../../core/logger'
import { DocumentError, isDocument } from '../../../files/documents/readDocument'
import { extractDocumentText } from '../../requests/messages/documentText'
import { type FileAttachmentRef, getToolCallContext } from '../requestContext'
import { makeTextFieldCodec } from '../../context/codecs'
import type { ToolEntry } from '../ToolRegistry'

const logger = loggerService.withContext('ReadFile')

const READ_FILE_PAGE_SIZE = 16_000

export const READ_FILE_DESCRIPTION = `Read more text from a file the user attached to this conversation.

Attachments are already inlined into the conversation. Only call this when an attachment was truncated (the message says so and names this file) and you need the rest, or to page further through a long file with \`offset\` + \`limit\` (it returns \`nextOffset\` until the end is reached). Do not call it for content already fully inline — especially native images, which you can already see.`

export const readFileInputSchema = z.strictObject({
  filename: z.string().describe('Name of the attached file, as the conversation gives it'),
  offset: z.number().describe('First character to read; 0 for the beginning'),
  limit: z.number().describe('Number of characters to read; 0 for a whole page'),
})

interface TextPage {
  text: string
  totalChars: number
  /** Absent at the end. */
  nextOffset?: number
}
type ReadFileResult = TextPage | { error: string }

/** Also for agents, whose tool of this name does the same. */
export async function readFile(
  { filename, offset, limit }: z.infer<typeof readFileInputSchema>,
  { attachments }: { attachments: readonly FileAttachmentRef[] },
  signal?: AbortSignal,
): Promise<ReadFileResult> {
  const attachment = attachments.find(({ handle }) => handle === filename)
  if (!attachment) {
    const handles = attachments.map(({ handle }) => handle).join(', ') || '(none)'
    return { error: `No attached file named "${filename}". Available: ${handles}` }
  }
  try {
    const read = await readText(attachment, signal)
    if ('note' in read) return { text: read.note, totalChars: read.note.length }
    return paginate(read.text, offset || 0, limit || READ_FILE_PAGE_SIZE)
  } catch (error) {
    if (signal?.aborted || (error instanceof Error && error.name === 'AbortError')) throw error
    logger.error('read_file failed', { filename, error })
    const reason = error instanceof DocumentError ? ` ${error.message}` : ''
    return { error: `Failed to read attached file "${filename}".${reason}` }
  }
}

async function readText(
  { fileEntryId, handle }: FileAttachmentRef,
  signal?: AbortSignal,
): Promise<{ text: string } | { note: string }> {
  const ext = application.get('FileManager').getById(fileEntryId).ext?.toLowerCase() ?? ''
  const type = getFileTypeByExt(ext)
  if (type === FILE_TYPE.AUDIO || type === FILE_TYPE.VIDEO) {
    return { note: `Cannot read ${type} file "${handle}" as text.` }
  }
  const mayBeText = type === FILE_TYPE.TEXT || isDocument(ext) || ext === ''
  const text =
    type === FILE_TYPE.IMAGE
      ? await application
          .get('FileProcessingService')
          .ocrImage({ kind: 'entry', entryId: fileEntryId }, signal)
      : mayBeText
        ? await extractDocumentText(fileEntryId, { signal })
        : null
  if (text === null) {
    return { note: `Cannot read the attached file "${handle}" as text (unsupported file type).` }
  }
  return text.trim() ? { text } : { note: `The attached file "${handle}" has no text in it.` }
}

/** Never between the two halves of a character. */
export function paginate(text: string, offset = 0, limit = READ_FILE_PAGE_SIZE): TextPage {
  const { length } = text
  const isSplitAt = (at: number) => /^[\uD800-\uDBFF][\uDC00-\uDFFF]$/.test(text.slice(at - 1, at + 1))
  let start = Math.min(Math.max(0, Math.floor(offset)), length)
  if (/[\uDC00-\uDFFF]/.test(text.charAt(start))) start += 1
  let end = Math.min(start + limit, length)
  if (isSplitAt(end)) end -= 1
  if (end <= start && start < length) end = Math.min(start + 2, length)
  return { text: text.slice(start, end), totalChars: length, ...(end < length && { nextOffset: end }) }
}

export function readFileModelOutput(result: ReadFileResult): { type: 'text'; value: string } {
  if ('error' in result) return { type: 'text', value: result.error }
  const { text, totalChars, nextOffset } = result
  const rest = `\n\n[Showing ${text.length} of ${totalChars} chars. Call read_file again with offset=${nextOffset} for more.]`
  return { type: 'text', value: nextOffset === undefined ? text : text + rest }
}

const readFileTool = {
  description: READ_FILE_DESCRIPTION,
  inputSchema: readFileInputSchema,
  execute(input, options) {
    const { fileAttachments, abortSignal } = getToolCallContext(options).request
    return readFile(input, { attachments: fileAttachments }, abortSignal)
  },
  toModelOutput: ({ output }) => readFileModelOutput(output),
} satisfies Tool<z.infer<typeof readFileInputSchema>, ReadFileResult>

export const createReadFileToolEntry = (): ToolEntry => ({
  name: 'read_file',
  namespace: 'file',
  description: 'Read an attached file by filename — returns its text (paged for long files)',
  defer: 'never',
  tool: readFileTool,
  codec: makeTextFieldCodec({ textKey: 'text' }),
  applies: ({ hasFileAttachments }) => hasFileAttachments,
})
