import { application } from '../../core/application'
import type { Disposable } from '../../core/lifecycle'

/** No computer falls asleep sooner, and short answers are not worth the effort. */
const AFTER_MS = 30_000

/** Keeps the computer awake during a long answer, but not while that waits for the person. */
export class StayAwake {
  private timer: NodeJS.Timeout | undefined
  private hold: Disposable | undefined

  begin(): void {
    this.timer ??= setTimeout(() => {
      this.hold = application.getReady('PowerService')?.preventSleep('answer')
    }, AFTER_MS).unref()
  }

  end(): void {
    clearTimeout(this.timer)
    this.timer = undefined
    this.hold?.dispose()
    this.hold = undefined
  }
}
