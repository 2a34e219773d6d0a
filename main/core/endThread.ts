import type { Worker } from 'node:worker_threads'

/**
 * The way to end a thread that opens databases: one that is ended while it loads SQLite takes the whole program with it.
 * Such a thread loads it at its beginning and then says its first word, whatever that is.
 */
export function prepareEnd(worker: Worker): () => Promise<void> {
  const hasLoaded = new Promise<void>((resolve) => {
    worker.once('message', () => resolve()).once('exit', () => resolve())
  })
  return async () => {
    worker.ref()
    await hasLoaded
    await worker.terminate()
  }
}
