import { useEffect, useState } from 'react'

type Callback<Args extends unknown[]> = (...args: Args) => void

interface Timer {
  start: () => number
  id: number
}

class Timers {
  private timeouts = new Map<string, Timer>()
  private intervals = new Map<string, Timer>()

  /** Starts a timeout, replacing one with the same key. The returned function clears whichever has the key by then. */
  setTimeoutTimer = <Args extends unknown[]>(
    key: string,
    callback: Callback<Args>,
    delay: number,
    ...args: Args
  ): (() => void) => {
    const ring = () => {
      this.timeouts.delete(key)
      callback(...args)
    }
    return hold(this.timeouts, key, () => window.setTimeout(ring, delay))
  }

  setIntervalTimer = <Args extends unknown[]>(
    key: string,
    callback: Callback<Args>,
    period: number,
    ...args: Args
  ): (() => void) => hold(this.intervals, key, () => window.setInterval(callback, period, ...args))

  clearTimeoutTimer = (key: string): void => drop(this.timeouts, key)

  clearIntervalTimer = (key: string): void => drop(this.intervals, key)

  clearAllTimeoutTimers = (): void => [...this.timeouts.keys()].forEach(this.clearTimeoutTimer)

  clearAllIntervalTimers = (): void => [...this.intervals.keys()].forEach(this.clearIntervalTimer)

  clearAllTimers = (): void => {
    this.clearAllTimeoutTimers()
    this.clearAllIntervalTimers()
  }

  /** Restarts all timers with their full time; the returned function stops them. */
  run = (): (() => void) => {
    const timers = () => [...this.timeouts.values(), ...this.intervals.values()]
    for (const timer of timers()) restart(timer)
    return () => timers().forEach(({ id }) => window.clearTimeout(id))
  }
}

function hold(timers: Map<string, Timer>, key: string, start: () => number): () => void {
  drop(timers, key)
  timers.set(key, { start, id: start() })
  return () => drop(timers, key)
}

function drop(timers: Map<string, Timer>, key: string): void {
  // Also clears intervals, since browsers give both kinds ids from the same list.
  window.clearTimeout(timers.get(key)?.id)
  timers.delete(key)
}

function restart(timer: Timer): void {
  window.clearTimeout(timer.id)
  timer.id = timer.start()
}

/** Timeouts and intervals by key. They end with the component, and stop while its tab is hidden. */
export function useTimer(): Timers {
  const [timers] = useState(() => new Timers())
  useEffect(() => timers.run(), [timers])
  return timers
}
