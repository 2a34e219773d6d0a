import { useEffect, useState } from 'react'

type Callback<Args extends unknown[]> = (...args: Args) => void

class Timers {
  private timeouts = new Map<string, number>()
  private intervals = new Map<string, number>()

  /** Replaces the timeout held under the key; the result clears whatever is held there then. */
  setTimeoutTimer = <Args extends unknown[]>(
    key: string,
    callback: Callback<Args>,
    delay: number,
    ...args: Args
  ): (() => void) => {
    this.clearTimeoutTimer(key)
    this.timeouts.set(key, window.setTimeout(callback, delay, ...args))
    return () => this.clearTimeoutTimer(key)
  }

  setIntervalTimer = <Args extends unknown[]>(
    key: string,
    callback: Callback<Args>,
    period: number,
    ...args: Args
  ): (() => void) => {
    this.clearIntervalTimer(key)
    this.intervals.set(key, window.setInterval(callback, period, ...args))
    return () => this.clearIntervalTimer(key)
  }

  clearTimeoutTimer = (key: string): void => {
    window.clearTimeout(this.timeouts.get(key))
    this.timeouts.delete(key)
  }

  clearIntervalTimer = (key: string): void => {
    window.clearInterval(this.intervals.get(key))
    this.intervals.delete(key)
  }

  clearAllTimeoutTimers = (): void => [...this.timeouts.keys()].forEach(this.clearTimeoutTimer)

  clearAllIntervalTimers = (): void => [...this.intervals.keys()].forEach(this.clearIntervalTimer)

  clearAllTimers = (): void => {
    this.clearAllTimeoutTimers()
    this.clearAllIntervalTimers()
  }
}

/** Timers by name that end with the component. */
export function useTimer(): Timers {
  const [timers] = useState(() => new Timers())
  useEffect(() => timers.clearAllTimers, [timers])
  return timers
}
