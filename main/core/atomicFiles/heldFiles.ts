import { setTimeout as delay } from 'node:timers/promises'

import { isWin } from '../platform.ts'

/**
 * On Windows nobody can rename or remove what another program looks into: a virus scanner, an indexer, the program
 * of a cloud folder, a browser that is just ending. Most of them are done in a moment, so the change is tried again.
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

/** The same for callers that can't wait; meanwhile the whole program stands still. */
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

/** A folder also counts as full while a removed file in it is still open somewhere. */
const HELD = new Set(['EPERM', 'EACCES', 'EBUSY', 'ENOTEMPTY'])

const isHeld = (error: unknown): boolean => isWin && HELD.has((error as NodeJS.ErrnoException).code ?? '')

function* pausesWithin(patienceMs: number): Generator<number> {
  for (let pause = 10, left = patienceMs; left > 0; pause = Math.min(2 * pause, 250)) {
    yield pause
    left -= pause
  }
}
