import fs from 'node:fs/promises'
import path from 'node:path'
import { Worker } from 'node:worker_threads'

import { KeyedMutex } from '@shared/utils/keyedMutex'

import { loggerService } from '../../core/logger'
import { PROGRAM_ROOT } from '../../core/program'
import { decodeTextWithAutoEncoding } from '../textDecoding'
import type { DocumentFault, DocumentQuestion, DocumentReply } from './documentWorker'

const logger = loggerService.withContext('Documents')

const WORKER = path.join(PROGRAM_ROOT, 'main/files/documents/documentWorker.ts')

/** Formats that can be read, by extension without the dot. */
const BINARY = new Set('pdf doc docx xls xlsx ppt pptx odt ods odp rtf epub'.split(' '))
const TEXT = new Set('html htm csv tsv'.split(' '))

export const isDocument = (ext: string): boolean =>
  BINARY.has(ext.toLowerCase()) || TEXT.has(ext.toLowerCase())

/** A document that gives no text; the message tells a person why. */
export class DocumentError extends Error {
  override readonly name = 'DocumentError'

  constructor(
    readonly fault: DocumentFault,
    options?: ErrorOptions,
  ) {
    super(SENTENCES[fault], options)
  }
}

const SENTENCES: Record<DocumentFault, string> = {
  locked: 'The document is locked with a password.',
  damaged: 'The document is damaged, or not what its name says.',
  'too-large': 'The document is too large to be read.',
  empty: 'No text found in the document. Its pages may be pictures.',
  unsupported: 'Documents of this kind cannot be read. Save it in a newer format and try again.',
}

export interface ReadDocumentOptions {
  /** Default: that of the file. */
  ext?: string
  signal?: AbortSignal
}

/**
 * The text of a document as Markdown. What comes out is never empty: a document without text is a `DocumentError`, and
 * so is one that is locked, damaged or hostile.
 */
export async function readDocument(
  source: string | Uint8Array,
  { ext: given, signal }: ReadDocumentOptions = {},
): Promise<string> {
  const ext = (given ?? (typeof source === 'string' ? path.extname(source).slice(1) : '')).toLowerCase()
  if (!isDocument(ext)) throw new DocumentError('unsupported')
  // One after another: the limit on memory counts the whole process.
  const reply = await oneAtATime.runExclusive('', async () => {
    signal?.throwIfAborted()
    const bytes = typeof source === 'string' ? await fs.readFile(source) : source
    const content = TEXT.has(ext) ? await decodeTextWithAutoEncoding(bytes) : bytes
    return askWorker({ ext, content }, signal)
  })
  if ('text' in reply && reply.text) return reply.text
  const fault = 'text' in reply ? 'empty' : reply.fault
  const detail = 'message' in reply ? reply.message : undefined
  logger.info(`Document gives no text: ${fault}`, { ext, detail })
  throw new DocumentError(fault, { cause: detail })
}

const oneAtATime = new KeyedMutex()

const TIME_LIMIT_MS = 60_000
const MEMORY_LIMIT = 700 * 1024 * 1024
const LOOK_MS = 100

/** Ends the thread when it takes too much: buffers don't count in the limits that a thread can be given. */
async function askWorker(question: DocumentQuestion, signal?: AbortSignal): Promise<DocumentReply> {
  const before = process.memoryUsage.rss()
  const worker = new Worker(WORKER, {
    workerData: question,
    resourceLimits: { maxOldGenerationSizeMb: 1024 },
  })
  const { promise, resolve, reject } = Promise.withResolvers<DocumentReply>()
  const giveUp = (message: string) => resolve({ fault: 'too-large', message })
  worker.once('message', resolve)
  worker.once('error', (error) => {
    if ((error as NodeJS.ErrnoException).code === 'ERR_WORKER_OUT_OF_MEMORY') giveUp(error.message)
    else resolve({ fault: 'damaged', message: error.message })
  })
  // Too late to matter unless nothing was said before.
  worker.once('exit', (code) => giveUp(`The reader ended with code ${code}`))
  const onAbort = () => reject(signal!.reason)
  signal?.addEventListener('abort', onAbort)
  const clock = setTimeout(() => giveUp('The reader took too long'), TIME_LIMIT_MS)
  const look = setInterval(() => {
    if (process.memoryUsage.rss() - before > MEMORY_LIMIT) giveUp('The reader took too much memory')
  }, LOOK_MS)
  try {
    return await promise
  } finally {
    clearTimeout(clock)
    clearInterval(look)
    signal?.removeEventListener('abort', onAbort)
    await worker.terminate()
  }
}
