import type { Disposable } from '../../core/lifecycle'
import { loggerService } from '../../core/logger'

/**
 * A backup can be restored only while nobody writes. Each holder keeps a service quiet until it gives its hold back;
 * what already runs goes on, and `drain` waits for it.
 */
export class PauseHolds {
  private readonly holds = new Set<symbol>()

  constructor(
    private readonly name: string,
    /** The last hold is gone: what was put off may begin. */
    private readonly onRelease: () => void,
  ) {}

  get isHeld(): boolean {
    return this.holds.size > 0
  }

  hold(reason?: string): Disposable {
    const logger = loggerService.withContext(this.name)
    const token = Symbol(reason)
    this.holds.add(token)
    logger.info(`${this.name} paused`, { reason: reason ?? null, holds: this.holds.size })
    return {
      dispose: () => {
        if (!this.holds.delete(token)) return
        logger.info(`${this.name} pause hold released`, { reason: reason ?? null, holds: this.holds.size })
        if (!this.isHeld) this.onRelease()
      },
    }
  }

  /**
   * Waits until all work has settled, also what begins meanwhile, but no longer than `timeoutMs`. Answers the names of
   * what is still running then.
   */
  async drain(findWork: () => Iterable<NamedWork>, timeoutMs: number): Promise<{ stragglerIds: string[] }> {
    const logger = loggerService.withContext(this.name)
    if (!this.isHeld) {
      const snapshot = 'the verdict is a point-in-time snapshot'
      logger.warn(`drainInFlight called without an active pause hold — ${snapshot}`)
    }
    const seen = new Set<Promise<unknown>>()
    const pending = new Map<Promise<unknown>, string>()
    const { promise: deadline, resolve } = Promise.withResolvers<'late'>()
    const timer = setTimeout(() => resolve('late'), timeoutMs)
    try {
      for (;;) {
        for (const [work, id] of findWork()) {
          if (seen.has(work)) continue
          seen.add(work)
          pending.set(work, id)
          const forget = () => void pending.delete(work)
          work.then(forget, forget)
        }
        if (pending.size === 0) return { stragglerIds: [] }
        if ((await Promise.race([Promise.allSettled(pending.keys()), deadline])) !== 'late') continue
        const stragglerIds = [...new Set(pending.values())]
        logger.warn('drainInFlight timed out with unsettled work', { timeoutMs, stragglerIds })
        return { stragglerIds }
      }
    } finally {
      clearTimeout(timer)
    }
  }
}

export type NamedWork = readonly [work: Promise<unknown>, id: string]
