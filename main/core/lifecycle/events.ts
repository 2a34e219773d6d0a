import { loggerService } from '../logger'

const logger = loggerService.withContext('Lifecycle')

/** Releases one resource. */
export interface Disposable {
  dispose(): void
}

export function toDisposable(dispose: () => void): Disposable {
  return { dispose }
}

/**
 * An event that one service offers to others: it keeps the emitter to itself and publishes `event`. Listeners run
 * synchronously, in the order in which they subscribed; those that are added or removed meanwhile count from the next
 * event on. After `dispose` the emitter is empty but usable, so that a restarted service can go on with it.
 */
export class Emitter<T = void> {
  private listeners: readonly { call: (payload: T) => void }[] = []

  readonly event = (listener: (payload: T) => void): Disposable => {
    const entry = { call: listener }
    this.listeners = [...this.listeners, entry]
    return toDisposable(() => {
      this.listeners = this.listeners.filter((other) => other !== entry)
    })
  }

  fire(payload: T): void {
    for (const listener of this.listeners) {
      try {
        listener.call(payload)
      } catch (error) {
        // Only logged, because neither the other listeners nor the sender can do anything about it.
        logger.error('Event listener failed', error)
      }
    }
  }

  dispose(): void {
    this.listeners = []
  }
}
