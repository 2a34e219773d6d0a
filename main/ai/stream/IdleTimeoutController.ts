/** Its signal aborts when nobody has called `reset` for so many milliseconds. */
export class IdleTimeoutController {
  private readonly controller = new AbortController()
  private timer: NodeJS.Timeout | undefined
  readonly signal = this.controller.signal

  constructor(private timeoutMs: number) {
    this.start()
  }

  /** A new duration holds from now on. Works as a plain callback. */
  readonly reset = (timeoutMs = this.timeoutMs): void => {
    if (!this.timer) return
    if (timeoutMs === this.timeoutMs) return void this.timer.refresh()
    clearTimeout(this.timer)
    this.timeoutMs = timeoutMs
    this.start()
  }

  /** Stops it for good. */
  readonly cleanup = (): void => {
    clearTimeout(this.timer)
    this.timer = undefined
  }

  private start(): void {
    this.timer = setTimeout(() => this.controller.abort(), this.timeoutMs)
  }
}
