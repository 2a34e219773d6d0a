import { Worker } from 'node:worker_threads'

import { KeyedMutex } from '@shared/utils/keyedMutex'

import { scriptFile } from '../../core/scripts'
import { raceWithAbort } from '@shared/utils/raceWithAbort'
import type { PageForm, ReadablePage, ReadingOrder, ReadingReply } from './readableWorker'
import { stripMarkdownImagesAndLinks } from './stripMarkdown'

/**
 * Web pages as text. One thread reads them all, one after the other: it starts with the first page and ends when none
 * has come for a while. A page that keeps it busy too long ends it, too.
 */

const WORKER = scriptFile('web/readable/readableWorker')
const PAGE_LIMIT_MS = 20_000
const IDLE_MS = 60_000

export async function extractReadableMarkdown(
  html: string,
  { signal, ...order }: { signal?: AbortSignal; url?: string; form?: PageForm } = {},
): Promise<ReadablePage> {
  const limit = AbortSignal.any(signal ? [signal] : [])
  const reading = readings.runExclusive(WORKER, () => read({ html, ...order }, limit))
  return raceWithAbort(reading, limit)
}

export async function extractPreviewText(
  text: string,
  { maxLength, signal }: { inputKind: 'html'; maxLength: number; signal?: AbortSignal },
): Promise<string> {
  const { content } = await extractReadableMarkdown(text, { signal })
  return stripMarkdownImagesAndLinks(content).slice(0, maxLength)
}

// ---- the thread -----------------------------------------------------------------------------------------

const readings = new KeyedMutex()
let reader: Worker | undefined
let idle: NodeJS.Timeout | undefined

async function read(order: ReadingOrder, given: AbortSignal): Promise<ReadablePage> {
  given.throwIfAborted()
  clearTimeout(idle)
  const worker = (reader ??= startReader())
  const signal = AbortSignal.any([given, AbortSignal.timeout(PAGE_LIMIT_MS)])
  const replied = Promise.withResolvers<ReadingReply>()
  const fail = () => replied.reject(new Error('The reader of web pages has ended'))
  worker.once('message', replied.resolve).once('exit', fail)
  worker.postMessage(order)
  try {
    const reply = await raceWithAbort(replied.promise, signal)
    if ('page' in reply) return reply.page
    throw new Error(`The page can't be read: ${reply.failure}`)
  } catch (error) {
    if (signal.aborted) void worker.terminate()
    throw error
  } finally {
    worker.off('message', replied.resolve).off('exit', fail)
    idle = setTimeout(() => void reader?.terminate(), IDLE_MS).unref()
  }
}

function startReader(): Worker {
  const worker = new Worker(WORKER, { resourceLimits: { maxOldGenerationSizeMb: 512 } })
  worker.unref()
  const forget = () => {
    if (reader === worker) reader = undefined
  }
  // An error also ends it, and whoever waits hears of the end.
  return worker.once('exit', forget).on('error', forget)
}
