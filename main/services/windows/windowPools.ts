import { isX11Session } from '@runtime/desktop/x11'

import { application } from '../../core/application'
import { loggerService } from '../../core/logger'
import { poolSettingsOf, type PoolSettings } from './poolSettings'
import { getWindowTypeMetadata, WindowType } from './windowTypes'

const logger = loggerService.withContext('WindowManager')

/** How often to look for idle windows that nobody has needed for long. */
const WARMUP_GC_INTERVAL = 60_000

/** What the pools ask of the window manager. */
interface PoolHost {
  /** Makes a window that stays hidden and answers its id. */
  createHidden(type: WindowType): string
  destroy(windowId: string): void
}

/** The pools of all types whose closed windows are used again, and the timer that makes idle ones fewer. */
export class WindowPools {
  private readonly pools = new Map<WindowType, WindowPool>()
  private timer: NodeJS.Timeout | undefined

  constructor(private readonly host: PoolHost) {}

  /** None for a type whose windows are not kept. */
  get(type: WindowType): WindowPool | undefined {
    // Other desktops have only small windows for hidden ones, and the user would open them empty from the task bar.
    if (!isX11Session()) return undefined
    const known = this.pools.get(type)
    if (known) return known
    const settings = poolSettingsOf(type)
    if (!settings) return undefined
    const pool = new WindowPool(type, settings, this.host, () => this.watch())
    this.pools.set(type, pool)
    return pool
  }

  warmUp(): void {
    for (const type of Object.values(WindowType)) this.get(type)?.warmUp()
  }

  /** Ends the idle windows, and from now on each window when it is closed. Answers how many have ended. */
  suspend(type: WindowType): number {
    return isPooled(type, 'suspendPool') ? (this.get(type)?.suspend() ?? 0) : 0
  }

  resume(type: WindowType): void {
    if (isPooled(type, 'resumePool')) this.get(type)?.resume()
  }

  /** A window is gone. */
  forget(type: WindowType, windowId: string): void {
    this.pools.get(type)?.forget(windowId)
  }

  dispose(): void {
    clearInterval(this.timer)
    this.timer = undefined
    for (const pool of this.pools.values()) pool.suspend()
    this.pools.clear()
  }

  private watch(): void {
    this.timer ??= setInterval(() => this.tidy(), WARMUP_GC_INTERVAL)
  }

  private tidy(): void {
    const pools = [...this.pools.values()]
    for (const pool of pools) pool.tidy()
    if (pools.some((pool) => pool.mayShrink())) return
    clearInterval(this.timer)
    this.timer = undefined
    logger.debug('warmup gc-stop', { reason: 'no active warmup states' })
  }
}

function isPooled(type: WindowType, operation: string): boolean {
  const { lifecycle } = getWindowTypeMetadata(type)
  if (lifecycle !== 'pooled') {
    logger.warn(`${operation}() called on non-pooled window type`, { type, lifecycle })
  }
  return lifecycle === 'pooled'
}

/** Knows which windows of one type wait, hidden, to be used again. Showing and hiding them is the manager's. */
class WindowPool {
  /** Oldest first. */
  private idle: string[] = []
  /** The idle ones and those in use. */
  private readonly managed = new Set<string>()
  private lastActivityAt = Date.now()
  private lastDecayAt = Date.now()
  private inflightCreates = 0
  private suspended = false

  constructor(
    private readonly type: WindowType,
    private readonly settings: PoolSettings,
    private readonly host: PoolHost,
    /** Called when there is something for the timer to do. */
    private readonly watch: () => void,
  ) {}

  // ---- windows come and go ------------------------------------------------------------------------------

  isIdle = (windowId: string): boolean => this.idle.includes(windowId)

  /** An idle window for the next task. */
  take(): string | undefined {
    const windowId = this.idle.shift()
    if (!windowId) return undefined
    this.lastActivityAt = Date.now()
    this.log(this.isSingleton ? 'singleton-reuse' : 'pool-recycle', { windowId })
    return windowId
  }

  /** A window that was created because none was idle. */
  add(windowId: string): void {
    if (this.suspended) return
    this.managed.add(windowId)
    this.lastActivityAt = Date.now()
    const { recycleMaxSize } = this.settings
    if (recycleMaxSize && this.isOverfull()) {
      const { type, managed, inflightCreates: inflight } = this
      logger.warn('Pool managed count exceeds recycleMaxSize', {
        type,
        managed: managed.size,
        inflight,
        recycleMaxSize,
      })
    }
    this.log('pool-create-fresh', { windowId })
  }

  /** Whether a window that is closing is to be hidden instead. */
  release(windowId: string): boolean {
    if (this.suspended || !this.managed.has(windowId)) return false
    if (this.isIdle(windowId)) {
      this.log('release-skip', { windowId })
      return true
    }
    const { recycleMaxSize } = this.settings
    if (!recycleMaxSize || this.isOverfull()) {
      const reason = recycleMaxSize ? 'overcap' : 'disabled'
      this.log(`pool-release-destroy-${reason}`, { windowId, recycleMaxSize })
      return false
    }
    this.lastActivityAt = Date.now()
    this.rest(windowId)
    this.log(this.isSingleton ? 'singleton-hide' : 'pool-release', { windowId })
    this.create(this.settings.backfillSize - this.managed.size, 'pool-lazy-backfill')
    return true
  }

  /** The page of a window has crashed: it ends, at once when it is idle, else when it is closed. */
  reject(windowId: string): void {
    this.managed.delete(windowId)
    if (!this.isIdle(windowId)) return
    logger.warn('Pool idle window unhealthy, skipping', { windowId, type: this.type })
    this.host.destroy(windowId)
  }

  forget(windowId: string): void {
    this.managed.delete(windowId)
    this.idle = this.idle.filter((other) => other !== windowId)
  }

  // ---- windows made in advance --------------------------------------------------------------------------

  warmUp(): void {
    const present = this.isSingleton ? this.managed.size : this.idle.length
    if (!this.suspended) this.create(this.settings.warmupSize - present, 'warmup')
  }

  /** Makes the idle windows that are missing, one by one and after what is going on now. */
  refill(): void {
    if (this.suspended) return
    const missing = this.settings.standbySize - this.idle.length - this.inflightCreates
    for (let i = 0; i < missing; i++) {
      this.inflightCreates += 1
      setImmediate(() => this.createStandby())
    }
  }

  private createStandby(): void {
    this.inflightCreates -= 1
    if (this.suspended || application.isQuitting) return
    try {
      this.rest(this.host.createHidden(this.type))
    } catch (error) {
      logger.error('standbySize replenish failed', { type: this.type, error })
    }
  }

  private create(count: number, event: string): void {
    for (let i = 0; i < count; i++) this.rest(this.host.createHidden(this.type))
    if (count > 0) this.log(event, { count })
  }

  // ---- fewer windows ------------------------------------------------------------------------------------

  suspend(): number {
    this.suspended = true
    const count = this.idle.length
    this.destroyOldest(count)
    this.log('pool-suspend', { count })
    return count
  }

  resume(): void {
    if (!this.suspended) return
    this.suspended = false
    this.lastActivityAt = Date.now()
    this.warmUp()
    this.refill()
    this.log('pool-resume')
  }

  /** Whether time makes the idle windows fewer. */
  mayShrink(): boolean {
    const { floor, inactivityTimeoutMs, decayIntervalMs } = this.settings
    return this.idle.length > floor && inactivityTimeoutMs + decayIntervalMs > 0
  }

  tidy(): void {
    if (!this.mayShrink()) return
    const { floor, inactivityTimeoutMs, decayIntervalMs } = this.settings
    const now = Date.now()
    const excess = this.idle.length - floor
    if (inactivityTimeoutMs && now - this.lastActivityAt > inactivityTimeoutMs) {
      this.destroyOldest(excess)
      this.log('inactivity-trim', { floor, destroyed: excess })
    } else if (decayIntervalMs && now - Math.max(this.lastActivityAt, this.lastDecayAt) > decayIntervalMs) {
      this.log('pool-decay', { windowId: this.idle[0] })
      this.destroyOldest(1)
      this.lastDecayAt = now
    }
  }

  // ---- the working parts --------------------------------------------------------------------------------

  private get isSingleton(): boolean {
    return this.settings.lifecycle === 'singleton'
  }

  private isOverfull(): boolean {
    return this.managed.size + this.inflightCreates > this.settings.recycleMaxSize
  }

  private rest(windowId: string): void {
    this.managed.add(windowId)
    this.idle.push(windowId)
    if (this.mayShrink()) this.watch()
  }

  private destroyOldest(count: number): void {
    for (const windowId of this.idle.slice(0, count)) this.host.destroy(windowId)
  }

  private log(event: string, details: object = {}): void {
    const { type, idle, managed, inflightCreates: inflight } = this
    logger.debug(event, { type, idle: idle.length, managed: managed.size, inflight, ...details })
  }
}
