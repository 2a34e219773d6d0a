import { Worker } from 'node:worker_threads'

import { endThread } from '../../core/endThread'
import { scriptFile } from '../../core/scripts'
import type { ArchiveOrder, ArchiveProgress } from './archiveWorker'

const WORKER = scriptFile('files/archive/archiveWorker')

export interface ThreadOptions {
  signal?: AbortSignal
  onBytes?(count: ArchiveProgress): void
}

/** Resolves when the work is done. When it is cancelled or fails, nobody is still writing. */
export async function runInThread(
  order: ArchiveOrder,
  { signal, onBytes }: ThreadOptions = {},
): Promise<void> {
  signal?.throwIfAborted()
  const worker = new Worker(WORKER, { workerData: order, resourceLimits: { maxYoungGenerationSizeMb: 8 } })
  const cancel = () => void endThread(worker)
  signal?.addEventListener('abort', cancel)
  try {
    await new Promise<void>((resolve, reject) => {
      let failure: unknown
      worker.on('message', (count: ArchiveProgress) => onBytes?.(count))
      worker.on('error', (error) => (failure = error))
      worker.on('exit', (code) => {
        if (signal?.aborted) reject(signal.reason)
        else if (failure || code !== 0) reject(failure ?? new Error('The work on the archive was broken off'))
        else resolve()
      })
    })
  } finally {
    signal?.removeEventListener('abort', cancel)
  }
}
