import { setImmediate as nextTurn } from 'node:timers/promises'

/** A quarter of a frame, as others do the same. */
const LONGEST_TURN_MS = 4

let turnBegan: number | undefined

/**
 * Wait for it between many small steps: they run one after another, but let windows and timers have the thread
 * in time. Without it, steps that never wait for anything else would keep it until the last is done.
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
