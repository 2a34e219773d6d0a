import { setImmediate as nextTurn } from 'node:timers/promises'

/** Longest time in milliseconds to keep the thread: a quarter of a frame, as other work may do the same. */
const LONGEST_TURN_MS = 4

let turnBegan: number | undefined

/**
 * Yields to the event loop when it is time. Await this between many small steps, which would otherwise block windows
 * and timers until the last one is done.
 */
export async function shareThread(): Promise<void> {
  await Promise.resolve()
  while (isLongTurn()) await nextTurn()
}

function isLongTurn(): boolean {
  if (turnBegan === undefined) {
    turnBegan = performance.now()
    setImmediate(() => (turnBegan = undefined))
  }
  return performance.now() - turnBegan > LONGEST_TURN_MS
}
