import { application } from '../../core/application'
import { type Disposable, toDisposable } from '../../core/lifecycle'

/** No computer falls asleep sooner, and short work is not worth the effort. */
const LOOK_EVERY_MS = 30_000

/** Keeps the computer awake while somebody is busy for long, until it is disposed. */
export function keepAwake(reason: string, isBusy: () => boolean): Disposable {
  let hold: Disposable | undefined
  const release = () => {
    hold?.dispose()
    hold = undefined
  }
  const timer = setInterval(() => {
    if (isBusy()) hold ??= application.getReady('PowerService')?.preventSleep(reason)
    else release()
  }, LOOK_EVERY_MS)
  return toDisposable(() => {
    clearInterval(timer)
    release()
  })
}
