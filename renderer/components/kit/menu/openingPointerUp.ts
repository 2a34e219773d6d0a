import { createContext } from 'react'

const GUARD_MS = 1000

/**
 * A context menu opens under the pointer while the right button is still down. Its release would choose
 * the row it happens over, so that one release is swallowed.
 */
export class OpeningPointerUpGuard {
  private isArmed = false
  private listener: AbortController | null = null
  private timer: ReturnType<typeof setTimeout> | undefined

  markOpeningPointerUp = (): void => {
    this.clear()
    this.isArmed = true
    this.listener = new AbortController()
    window.addEventListener('pointerup', this.clear, { signal: this.listener.signal })
    this.timer = setTimeout(this.clear, GUARD_MS)
  }

  /** Whether this release is the one to ignore; true only once. */
  consumeOpeningPointerUp = (): boolean => {
    const wasArmed = this.isArmed
    this.clear()
    return wasArmed
  }

  clear = (): void => {
    this.isArmed = false
    this.listener?.abort()
    this.listener = null
    clearTimeout(this.timer)
  }
}

export const OpeningPointerUpContext = createContext<OpeningPointerUpGuard | null>(null)
