import { Worker } from 'node:worker_threads'

import { DataApiErrorFactory } from '@shared/data/api/errors'
import { getErrorMessage } from '@shared/utils/errorMessage'

import { scriptFile } from '../core/scripts'
import type { GrepResult } from './store/grep'
import type { GrepOrder } from './store/grepWorker'

const WORKER = scriptFile('knowledge/store/grepWorker')
const TIME_LIMIT_MS = 5000

const refuse = (reason: string) =>
  DataApiErrorFactory.validation({ pattern: [reason] }, `Invalid kb_read regular expression: ${reason}`)

export function compileGrepRegex(pattern: string, ignoreCase: boolean): RegExp {
  try {
    return new RegExp(pattern, ignoreCase ? 'gi' : 'g')
  } catch (error) {
    throw refuse(getErrorMessage(error))
  }
}

/** In a thread that can be ended: models write patterns that never come to an end. */
export async function grepText(order: GrepOrder, timeLimitMs = TIME_LIMIT_MS): Promise<GrepResult> {
  const worker = new Worker(WORKER, { workerData: order, resourceLimits: { maxOldGenerationSizeMb: 512 } })
  const { promise, resolve, reject } = Promise.withResolvers<GrepResult>()
  worker.once('message', resolve).once('error', reject)
  const clock = setTimeout(() => reject(refuse('it takes too long; write a simpler one')), timeLimitMs)
  try {
    return await promise
  } finally {
    clearTimeout(clock)
    await worker.terminate()
  }
}
