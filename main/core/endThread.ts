import type { Worker } from 'node:worker_threads'

export const END = 'end'
const PATIENCE_MS = 5000

/**
 * Ends a worker thread that uses SQLite or archives. If it is terminated from outside just as it loads these, the whole
 * program crashes. So it is asked to exit between two steps (see `endWhenAsked.ts`), and terminated only if it doesn't
 * react for long.
 */
export async function endThread(worker: Worker, patienceMs = PATIENCE_MS): Promise<void> {
  if (worker.threadId === -1) return // It has ended.
  const ended = new Promise((resolve) => worker.once('exit', resolve))
  worker.ref()
  worker.postMessage(END)
  const late = setTimeout(() => void worker.terminate(), patienceMs)
  await ended
  clearTimeout(late)
}
