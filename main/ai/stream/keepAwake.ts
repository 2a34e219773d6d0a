import { application } from '../../core/application'
import { type Disposable, toDisposable } from '../../core/lifecycle'

/** No computer falls asleep sooner, and short answers are not worth the effort. */
const LOOK_EVERY_MS = 30_000

/** Keeps the computer awake during a long answer, but not while that waits for the person. */
export function keepAwake(isWaiting: () => boolean): Disposable {
  let hold: Disposable | undefined
  const release = () => {
    hold?.dispose()
    hold = undefined
  }
  const timer = setInterval(() => {
    if (isWaiting()) release()
    else hold ??= application.getReady('PowerService')?.preventSleep('answer')
  }, LOOK_EVERY_MS)
  return toDisposable(() => {
    clearInterval(timer)
    release()
  })
}
