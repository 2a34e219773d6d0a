import '../../core/endWhenAsked.ts'

import type { DocumentFault } from '@shared/data/file'
import { parentPort } from 'node:worker_threads'

import { unpacksSafely } from './zipGuard.ts'

export type DocumentReply = { text: string } | { fault: DocumentFault; message?: string }

export interface DocumentQuestion {
  /** Without the dot, in lower case. */
  ext: string
  /** Text formats come decoded. */
  content: Uint8Array | string
}

const MOST_LETTERS = 20_000_000

async function answer(question: DocumentQuestion): Promise<DocumentReply> {
  try {
    const reply = await read(question)
    return 'text' in reply ? { text: reply.text.slice(0, MOST_LETTERS).trim() } : reply
  } catch (error) {
    const { name, message } = error as Error
    const isLocked = name === 'PasswordException' || /password|encrypted/i.test(message)
    return { fault: isLocked ? 'locked' : 'damaged', message: `${name}: ${message}` }
  }
}

async function read({ ext, content }: DocumentQuestion): Promise<DocumentReply> {
  if (typeof content === 'string') return { text: await readText(ext, content) }
  // What a file is stands in its first bytes; its name may be wrong.
  const beginning = Buffer.from(content.subarray(0, 8))
  const letters = beginning.toString('latin1')
  if (beginning.length === 0) return { fault: 'empty' }
  if (ext === 'eml') return { text: await (await import('./readers/mail.ts')).readMail(content) }
  if (letters.startsWith('{\\rtf')) return { text: await readOffice(content, 'rtf') }
  if (letters.includes('<?xml') && ext.startsWith('xls')) return { text: await readSheets(content) }
  if (ext === 'pdf' || letters.startsWith('%PDF'))
    return { text: await (await import('./readers/pdf.ts')).readPdf(content) }

  if (beginning.toString('hex') === 'd0cf11e0a1b11ae1') return readOldFormat(ext, content)
  if (!letters.startsWith('PK')) return { fault: 'damaged', message: 'No document at all' }
  if (!unpacksSafely(content)) return { fault: 'too-large', message: 'The archive unpacks to too much' }
  switch (ext) {
    case 'docx':
    case 'doc':
      return { text: await readOffice(content, 'docx') }
    case 'xlsx':
    case 'xls':
    case 'ods':
      return { text: await readSheets(content) }
    case 'pptx':
    case 'odp':
    case 'odt':
    case 'epub':
      return { text: await readOffice(content, ext) }
    default:
      return { fault: 'unsupported' }
  }
}

/** Office before 2007; newer documents come in the same wrapping when they are locked. */
async function readOldFormat(ext: string, content: Uint8Array): Promise<DocumentReply> {
  if (Buffer.from(content).includes(Buffer.from('EncryptedPackage', 'utf16le'))) return { fault: 'locked' }
  if (ext.startsWith('doc'))
    return { text: await (await import('./readers/oldWord.ts')).readOldWord(content) }
  if (ext.startsWith('xls')) return { text: await readSheets(content) }
  return { fault: 'unsupported' }
}

async function readText(ext: string, content: string): Promise<string> {
  if (ext === 'csv' || ext === 'tsv') return (await import('./readers/sheets.ts')).readCsv(content)
  if (ext === 'ipynb') return (await import('./readers/notebook.ts')).readNotebook(content)
  return (await import('../../core/htmlToMarkdown.ts')).htmlToMarkdown(content)
}

const readSheets = async (content: Uint8Array) => (await import('./readers/sheets.ts')).readSheets(content)

const readOffice = async (...args: Parameters<typeof import('./readers/office.ts').readOffice>) =>
  (await import('./readers/office.ts')).readOffice(...args)

parentPort!.on('message', async (question: DocumentQuestion) =>
  parentPort!.postMessage(await answer(question)),
)
