import type { Worker } from 'node:worker_threads'

export const END = 'end'
const PATIENCE_MS = 5000

/**
 * Ends a thread that loads SQLite or packs and unpacks something: one that is ended from outside just as it begins with that
 * takes the whole program with it. So it is asked, and ends between two steps (see `endWhenAsked.ts`). Only who doesn't
 * hear it for long is ended all the same.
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
