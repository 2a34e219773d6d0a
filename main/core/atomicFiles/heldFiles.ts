import { setTimeout as delay } from 'node:timers/promises'

import { isWin } from '../platform.ts'

/**
 * Retries a change while another program holds the file. Windows lets nobody rename or remove a file that is open
 * elsewhere: in a virus scanner, an indexer, a cloud client or a closing browser. Most of them are done in a moment.
 */
export async function untilFree<Result>(change: () => Promise<Result>, patienceMs = 2000): Promise<Result> {
  for (const pause of pausesWithin(patienceMs)) {
    try {
      return await change()
    } catch (error) {
      if (!isHeld(error)) throw error
      await delay(pause)
    }
  }
  return change()
}

/** Synchronous version of `untilFree`, which blocks the whole program while it waits. */
export function untilFreeSync<Result>(change: () => Result, patienceMs = 1000): Result {
  for (const pause of pausesWithin(patienceMs)) {
    try {
      return change()
    } catch (error) {
      if (!isHeld(error)) throw error
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, pause)
    }
  }
  return change()
}

/** Error codes of held files. ENOTEMPTY: a removed file stays in its folder while it is open elsewhere. */
const HELD = new Set(['EPERM', 'EACCES', 'EBUSY', 'ENOTEMPTY'])

const isHeld = (error: unknown): boolean => isWin && HELD.has((error as NodeJS.ErrnoException).code ?? '')

function* pausesWithin(patienceMs: number): Generator<number> {
  for (let pause = 10, left = patienceMs; left > 0; pause = Math.min(2 * pause, 250)) {
    yield pause
    left -= pause
  }
}
