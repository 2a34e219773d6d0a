import type { Trigger } from '@shared/data/job'

import { BaseService, type Disposable, Injectable, toDisposable } from '../../core/lifecycle'
import { loggerService } from '../../core/logger'
import { onClockJump } from './clockJumps'
import { type FireTimes, fireTimesOf } from './trigger'

const logger = loggerService.withContext('SchedulerService')

/** Node.js fires a longer timer at once. */
export const MAX_TIMER_DELAY_MS = 2 ** 31 - 1

interface Registration {
  id: string
  times: FireTimes
  callback: () => unknown
  next: number | null
  /** How often it may still fire. */
  left: number
  timer?: NodeJS.Timeout
  isPaused: boolean
  isRunning: boolean
}

/**
 * Timers with names, by the clock on the wall: they keep their time when the computer sleeps, the clock is set
 * or summer time begins. What was due meanwhile fires once, as soon as possible. Nothing is kept on disk.
 */
@Injectable('SchedulerService')
export class SchedulerService extends BaseService {
  private readonly registrations = new Map<string, Registration>()

  /** Takes the place of an earlier registration under the same id, also from inside its callback. */
  registerSchedule(id: string, trigger: Trigger, callback: () => unknown): Disposable {
    const times = fireTimesOf(trigger)
    const left = (trigger.kind === 'cron' && trigger.limit) || Infinity
    const next = times.first(Date.now())
    const registration = { id, times, callback, next, left, isPaused: false, isRunning: false }
    this.unregister(id)
    this.registrations.set(id, registration)
    this.arm(registration)
    return toDisposable(() => {
      if (this.registrations.get(id) === registration) this.unregister(id)
    })
  }

  unregister(id: string): void {
    clearTimeout(this.registrations.get(id)?.timer)
    this.registrations.delete(id)
  }

  /** Until `resume` it does not fire; what would have been due is lost. */
  pause(id: string): void {
    const registration = this.registrations.get(id)
    if (!registration) return
    registration.isPaused = true
    clearTimeout(registration.timer)
  }

  resume(id: string): void {
    const registration = this.registrations.get(id)
    if (!registration?.isPaused) return
    registration.isPaused = false
    const now = Date.now()
    const { times, next } = registration
    registration.next = times.after(now) ?? (next !== null && next > now ? next : null)
    if (registration.next === null) this.unregister(id)
    else this.arm(registration)
  }

  /** Fires now, besides its own times. False: there is no such registration. */
  async triggerNow(id: string): Promise<boolean> {
    const registration = this.registrations.get(id)
    if (!registration) return false
    // A registration for one moment has no other time to come.
    if (registration.times.after(Date.now()) === null) this.unregister(id)
    await this.run(registration)
    return true
  }

  /** During a callback: the time after this one. */
  getNextRun(id: string): Date | null {
    const next = this.registrations.get(id)?.next
    return next == null ? null : new Date(next)
  }

  /** How often it may still fire by its trigger; during the last callback none. */
  getFiresLeft(id: string): number {
    return this.registrations.get(id)?.left ?? 0
  }

  protected override onInit(): void {
    this.registerDisposable(onClockJump(() => this.armAnew()))
  }

  protected override onStop(): void {
    for (const id of this.registrations.keys()) this.unregister(id)
  }

  private arm(registration: Registration): void {
    clearTimeout(registration.timer)
    if (registration.isPaused || registration.next === null) return
    const delay = Math.max(registration.next - Date.now(), 0)
    registration.timer = setTimeout(() => this.onTimer(registration), Math.min(delay, MAX_TIMER_DELAY_MS))
  }

  private onTimer(registration: Registration): void {
    const { next, times } = registration
    if (next === null || next > Date.now()) {
      this.arm(registration)
      return
    }
    registration.left -= 1
    registration.next = registration.left > 0 ? times.after(Date.now()) : null
    if (registration.next === null) this.unregister(registration.id)
    else this.arm(registration)
    if (!registration.isRunning) void this.run(registration)
  }

  private async run(registration: Registration): Promise<void> {
    registration.isRunning = true
    try {
      await registration.callback()
    } catch (error) {
      logger.error(`The callback of '${registration.id}' failed`, error)
    } finally {
      registration.isRunning = false
    }
  }

  /** Where the clock went back, the next time may come earlier than it was. */
  private armAnew(): void {
    for (const registration of this.registrations.values()) {
      const { next, times } = registration
      if (next !== null) registration.next = Math.min(next, times.after(Date.now()) ?? next)
      this.arm(registration)
    }
  }
}
