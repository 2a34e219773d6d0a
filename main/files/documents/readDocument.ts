import fs from 'node:fs/promises'
import path from 'node:path'
import { Worker } from 'node:worker_threads'

import { DOCUMENT_FAULTS, type DocumentFault, isReadableDocument } from '@shared/data/file'
import { KnownError } from '@shared/errors/failureKinds'
import { KeyedMutex } from '@shared/utils/keyedMutex'

import { endThread } from '../../core/endThread'
import { loggerService } from '../../core/logger'
import { scriptFile } from '../../core/scripts'
import { decodeTextWithAutoEncoding } from '../textDecoding'
import type { DocumentQuestion, DocumentReply } from './documentWorker'

const logger = loggerService.withContext('Documents')

const WORKER = scriptFile('files/documents/documentWorker')

/** They hold text already, but read better as Markdown. */
const TEXT = new Set(['html', 'htm', 'csv', 'tsv', 'ipynb'])
/** Its reader says in which format to save it. */
const TOO_OLD = 'ppt'

/** By the extension without its dot. */
export const isDocument = (ext: string): boolean =>
  isReadableDocument(ext) || TEXT.has(ext.toLowerCase()) || ext.toLowerCase() === TOO_OLD

/** A document that gives no text; the message tells models and records why. */
export class DocumentError extends KnownError {
  override readonly name = 'DocumentError'

  constructor(
    readonly fault: DocumentFault,
    options?: ErrorOptions,
  ) {
    super(`document_${fault}`, DOCUMENT_FAULTS[fault], options)
  }
}

interface ReadDocumentOptions {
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
    const textFormat = TEXT.has(ext) ? ext : findTextFormat(ext, bytes)
    return textFormat
      ? askWorker({ ext: textFormat, content: await decodeTextWithAutoEncoding(bytes) }, signal)
      : askWorker({ ext, content: bytes }, signal)
  })
  if ('text' in reply && reply.text) return reply.text
  const fault = 'text' in reply ? 'empty' : reply.fault
  const detail = 'message' in reply ? reply.message : undefined
  logger.info(`Document gives no text: ${fault}`, { ext, detail })
  throw new DocumentError(fault, { cause: detail })
}

/** What banks and web programs save for Word and Excel is often a page or a list with such a name. */
function findTextFormat(ext: string, bytes: Uint8Array): 'html' | 'csv' | undefined {
  if (!/^(?:doc|xls)x?$/.test(ext)) return undefined
  const letters = Buffer.from(bytes.subarray(0, 1000)).toString('latin1')
  const beginning = /^(?:ÿþ|þÿ)/.test(letters) ? letters.replaceAll('\0', '') : letters
  if (/^\W*(?:\?xml[^>]*>\s*<)?(?:!doctype html|html|head|meta|style|table|div)\b/i.test(beginning))
    return 'html'
  const isList = /^(?!%PDF|\{\\rtf|\W*\?xml)[^\0]*[\t;,][^\0]*$/.test(beginning)
  return ext.startsWith('xls') && isList ? 'csv' : undefined
}

const oneAtATime = new KeyedMutex()

const TIME_LIMIT_MS = 60_000
const MEMORY_LIMIT = 700 * 1024 * 1024
const LOOK_MS = 100
/** Starting a reader takes longer than most documents do, so that it stays for a while. */
const IDLE_MS = 30_000
/** What the libraries never give back goes with the thread. */
const DOCUMENTS_A_READER = 100
/** Short: it may be ended because it takes too much. */
const END_PATIENCE_MS = 1000

interface Reader {
  worker: Worker
  documents: number
}

let reader: Reader | undefined
let idle: NodeJS.Timeout | undefined

async function askWorker(question: DocumentQuestion, signal?: AbortSignal): Promise<DocumentReply> {
  const wasFresh = !reader
  const { reply, isFull } = await askReader(question, signal)
  // Earlier documents may have left it too little room.
  return isFull && !wasFresh ? (await askReader(question, signal)).reply : reply
}

interface Reading {
  reply: DocumentReply
  /** The thread can't be used any more. */
  isBroken?: boolean
  isFull?: boolean
}

/** Ends the thread when it takes too much: buffers don't count in the limits that a thread can be given. */
async function askReader(question: DocumentQuestion, signal?: AbortSignal): Promise<Reading> {
  clearTimeout(idle)
  const before = process.memoryUsage.rss()
  const { worker, documents } = (reader ??= startReader())
  const { promise, resolve, reject } = Promise.withResolvers<Reading>()
  const onMessage = (reply: DocumentReply) => resolve({ reply })
  const giveUp = (message: string, isFull = false) =>
    resolve({ reply: { fault: 'too-large', message }, isBroken: true, isFull })
  const onError = ({ code, message }: NodeJS.ErrnoException) => {
    if (code === 'ERR_WORKER_OUT_OF_MEMORY') giveUp(message, true)
    else resolve({ reply: { fault: 'damaged', message }, isBroken: true })
  }
  // Too late to matter unless nothing was said before.
  const onExit = (code: number) => giveUp(`The reader ended with code ${code}`)
  worker.on('message', onMessage).on('error', onError).on('exit', onExit)
  const onAbort = () => reject(signal!.reason)
  signal?.addEventListener('abort', onAbort)
  const clock = setTimeout(() => giveUp('The reader took too long'), TIME_LIMIT_MS)
  const look = setInterval(() => {
    if (process.memoryUsage.rss() - before > MEMORY_LIMIT) giveUp('The reader took too much memory')
  }, LOOK_MS)
  let isFit = false
  try {
    worker.postMessage(question)
    const answer = await promise
    isFit = !answer.isBroken && documents + 1 < DOCUMENTS_A_READER
    return answer
  } finally {
    clearTimeout(clock)
    clearInterval(look)
    signal?.removeEventListener('abort', onAbort)
    worker.off('message', onMessage).off('error', onError).off('exit', onExit)
    if (isFit) {
      reader = { worker, documents: documents + 1 }
      idle = setTimeout(() => void stopReader(), IDLE_MS).unref()
    } else await stopReader()
  }
}

function startReader(): Reader {
  const worker = new Worker(WORKER, { resourceLimits: { maxOldGenerationSizeMb: 1024 } })
  worker.unref()
  // An error also ends it, and whoever waits hears of it.
  worker
    .on('error', () => {})
    .once('exit', () => {
      if (reader?.worker === worker) reader = undefined
    })
  return { worker, documents: 0 }
}

async function stopReader(): Promise<void> {
  const stopped = reader
  reader = undefined
  if (stopped) await endThread(stopped.worker, END_PATIENCE_MS)
}
