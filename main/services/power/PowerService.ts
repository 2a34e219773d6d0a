import { setTimeout as delay } from 'node:timers/promises'

import { endsWithin } from '@shared/utils/endsWithin'

import { application } from '../../core/application'
import {
  BaseService,
  DependsOn,
  type Disposable,
  Emitter,
  Injectable,
  toDisposable,
} from '../../core/lifecycle'
import { loggerService } from '../../core/logger'
import { isWin } from '../../core/platform'
import { type PowerSignal, type PowerSystem, powerSystem } from './PowerSystem'

const logger = loggerService.withContext('PowerService')

/** Watching takes a program that Windows must first translate, and the first window needs the processor more. */
const WATCH_AFTER_MS = 10_000
/** Systems give a program about five seconds, and the shutdown of our own comes after this. */
const SHUTDOWN_HANDLER_TIMEOUT_MS = 3000

type PowerSource = 'unknown' | 'ac' | 'battery'
type ShutdownHandler = () => void | Promise<void>

/**
 * What the computer does with its power: events and states for other services, a last chance before it shuts
 * down, and the wish that it stays awake. The system is first asked when somebody wants to know.
 */
@Injectable('PowerService')
@DependsOn(['PreferenceService'])
export class PowerService extends BaseService {
  private readonly signals = new Map<PowerSignal, Emitter>()
  private readonly sourceChanged = new Emitter<PowerSource>()
  private watch: Disposable | undefined
  private holdsUpShutdown = false
  private powerPhase: 'active' | 'suspended' = 'active'
  private powerSource: PowerSource = 'unknown'
  private shutdownHandlers: ShutdownHandler[] = []
  private readonly holds = new Map<symbol, { reason?: string; since: number }>()
  private preventEnabled = false
  private blocker: Disposable | undefined

  constructor(private readonly system: PowerSystem = powerSystem) {
    super()
  }

  // ---- events and states ------------------------------------------------------------------------------

  readonly onSuspend = this.eventOf('suspend')
  /** `onResume` would be the lifecycle's own. */
  readonly onDidResume = this.eventOf('resume')
  readonly onLockScreen = this.eventOf('lock-screen')
  readonly onUnlockScreen = this.eventOf('unlock-screen')

  onPowerSourceChange(listener: (source: PowerSource) => void): Disposable {
    this.startWatching()
    return this.sourceChanged.event(listener)
  }

  getPowerPhase(): 'active' | 'suspended' {
    this.startWatching()
    return this.powerPhase
  }

  /** "unknown" until the system has answered for the first time. */
  getPowerSource(): PowerSource {
    this.startWatching()
    return this.powerSource
  }

  async isOnBatteryPower(): Promise<boolean> {
    return (await this.system.isOnBattery()) ?? false
  }

  /** Seconds since the last input of a person; 0 where the system does not say. */
  async getSystemIdleTime(): Promise<number> {
    return (await this.system.getIdleTime()) ?? 0
  }

  async getSystemIdleState(idleThresholdSec: number): Promise<'active' | 'idle' | 'unknown'> {
    const idleTime = await this.system.getIdleTime()
    if (idleTime === undefined) return 'unknown'
    return idleTime >= idleThresholdSec ? 'idle' : 'active'
  }

  // ---- before the computer shuts down -----------------------------------------------------------------

  /** Runs when the system is about to shut down, before the program quits. */
  registerShutdownHandler(handler: ShutdownHandler): Disposable {
    this.startWatching()
    this.shutdownHandlers.push(handler)
    logger.info('Shutdown handler registered', { totalHandlers: this.shutdownHandlers.length })
    return toDisposable(() => {
      this.shutdownHandlers = this.shutdownHandlers.filter((other) => other !== handler)
    })
  }

  /** One after the other, as long as the system waits for us. */
  async executeShutdownHandlers(): Promise<void> {
    logger.info('Executing shutdown handlers', { count: this.shutdownHandlers.length })
    const runAll = async (): Promise<void> => {
      for (const handler of this.shutdownHandlers) {
        try {
          await handler()
        } catch (error) {
          logger.error('Error executing shutdown handler', error)
        }
      }
    }
    if (await endsWithin(runAll(), SHUTDOWN_HANDLER_TIMEOUT_MS)) return
    logger.warn('Shutdown handlers timed out — proceeding with quit', {
      timeoutMs: SHUTDOWN_HANDLER_TIMEOUT_MS,
    })
  }

  // ---- staying awake ----------------------------------------------------------------------------------

  /** Keeps the computer awake until it is disposed, if the user allows that at all. */
  preventSleep(reason?: string): Disposable {
    const hold = Symbol(reason ?? 'sleep-prevention')
    this.holds.set(hold, { reason, since: Date.now() })
    this.applyBlockerState()
    return toDisposable(() => {
      if (this.holds.delete(hold)) this.applyBlockerState()
    })
  }

  isPreventingSleep(): boolean {
    return this.preventEnabled && this.holds.size > 0
  }

  private applyBlockerState(): void {
    if (this.isPreventingSleep() && !this.blocker) {
      this.blocker = this.system.preventSleep(() => {
        logger.warn('Sleep prevention may be temporarily ineffective')
        this.blocker = undefined
      })
      logger.info('Sleep prevention activated', { holds: this.holds.size })
    } else if (!this.isPreventingSleep() && this.blocker) {
      this.blocker.dispose()
      this.blocker = undefined
      logger.info('Sleep prevention released')
    }
  }

  // ---- life -------------------------------------------------------------------------------------------

  protected override onInit(): void {
    const setting = 'app.power.prevent_sleep_when_busy'
    const preferences = application.get('PreferenceService')
    const apply = (enabled: boolean): void => {
      this.preventEnabled = enabled
      this.applyBlockerState()
    }
    apply(preferences.get(setting))
    this.registerDisposable(preferences.subscribeChange(setting, apply))
    logger.info('PowerService initialized', { platform: process.platform })
  }

  protected override async onAllReady(): Promise<void> {
    // Other systems send a signal before they end a program; Windows ends it in the middle of its work.
    if (!isWin) return
    await delay(WATCH_AFTER_MS, undefined, { ref: false })
    if (this.isReady) this.startWatching()
  }

  protected override onStop(): void {
    this.shutdownHandlers = []
    this.holds.clear()
    this.applyBlockerState()
    if (!this.holdsUpShutdown) this.stopWatching()
    for (const emitter of [...this.signals.values(), this.sourceChanged]) emitter.dispose()
    logger.info('PowerService stopped')
  }

  // ---- the system's signals ---------------------------------------------------------------------------

  private eventOf(signal: PowerSignal) {
    const emitter = new Emitter()
    this.signals.set(signal, emitter)
    return (listener: () => void): Disposable => {
      this.startWatching()
      return emitter.event(listener)
    }
  }

  private startWatching(): void {
    if (this.watch) return
    this.watch = this.system.watch((signal) => this.take(signal))
    void this.isOnBatteryPower().then((isOnBattery) => this.take(isOnBattery ? 'on-battery' : 'on-ac'))
  }

  private stopWatching(): void {
    this.watch?.dispose()
    this.watch = undefined
  }

  private take(signal: PowerSignal): void {
    switch (signal) {
      case 'suspend':
      case 'resume': {
        const phase = signal === 'suspend' ? 'suspended' : 'active'
        if (phase === this.powerPhase) return
        this.powerPhase = phase
        break
      }
      case 'on-ac':
      case 'on-battery': {
        const source = signal === 'on-ac' ? 'ac' : 'battery'
        if (source === this.powerSource) return
        this.powerSource = source
        this.sourceChanged.fire(source)
        return
      }
      case 'shutdown':
        void this.shutDown()
        return
    }
    this.signals.get(signal)?.fire()
  }

  private async shutDown(): Promise<void> {
    logger.info('System shutdown event detected', { platform: process.platform })
    await this.executeShutdownHandlers()
    application.quit()
    // The system goes on with its shutdown as soon as nobody watches it, which our end brings about: by then the
    // database is closed. A quit that was refused must not hold it up.
    this.holdsUpShutdown = application.isQuitting
    if (!this.holdsUpShutdown) this.stopWatching()
  }
}
