import { createContext } from 'react'

const GUARD_MS = 1000

/**
 * Ignores the release of the right click that opens a context menu. The menu opens under the pointer while the button
 * is still down, so the release would select the item there.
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
