import { timing } from '../timing'

/**
 * Writes what changes all the time: one at a time, with a pause between, always the newest, and never after its end.
 */
export class FlushController {
  private timer: NodeJS.Timeout | undefined
  private running: Promise<void> | undefined
  private needsReflush = false
  private lastFlushAt = 0
  private isOver = false

  constructor(
    private readonly write: () => Promise<void>,
    private readonly everyMs: number,
    private readonly gatherMs = timing.gatherMs,
  ) {}

  /** Something has changed. */
  update(): void {
    if (this.isOver || this.timer) return
    if (this.running) {
      this.needsReflush = true
      return
    }
    const pause = Math.max(this.gatherMs, this.lastFlushAt + this.everyMs - Date.now())
    this.timer = setTimeout(() => this.flush(), pause)
  }

  /** Resolves when nothing is being written any more. */
  async complete(): Promise<void> {
    this.isOver = true
    clearTimeout(this.timer)
    await this.running
  }

  private flush(): void {
    this.timer = undefined
    const settle = () => {
      this.running = undefined
      this.lastFlushAt = Date.now()
      if (this.needsReflush) this.update()
      this.needsReflush = false
    }
    // A piece that could not be shown is shown with the next one.
    this.running = this.write().then(settle, settle)
  }
}
