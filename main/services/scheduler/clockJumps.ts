import { type Disposable, toDisposable } from '../../core/lifecycle'

const LOOK_EVERY_MS = 30_000
const TOLERANCE_MS = 2000

/**
 * Calls back when the clock has been set or the computer has slept. Timers don't notice: they count the time
 * that the processor was awake.
 */
export function onClockJump(callback: () => void): Disposable {
  let expected = Date.now() + LOOK_EVERY_MS
  const timer = setInterval(() => {
    const isLate = Math.abs(Date.now() - expected) > TOLERANCE_MS
    expected = Date.now() + LOOK_EVERY_MS
    if (isLate) callback()
  }, LOOK_EVERY_MS)
  return toDisposable(() => clearInterval(timer))
}
