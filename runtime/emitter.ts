import { reportError } from './errors'
import type { Unsubscribe } from './types'

type Listener<Value> = (value: Value) => void

/** Typed events of one object. A listener that throws doesn't keep the others from hearing. */
export class Emitter<Events> {
  private listeners = new Map<keyof Events, Set<Listener<never>>>()

  on<E extends keyof Events>(event: E, listener: Listener<Events[E]>): Unsubscribe {
    // A wrapper of its own, so that the same function may be added twice and each removed alone.
    const entry: Listener<Events[E]> = (value) => listener(value)
    const entries = this.listeners.get(event) ?? new Set()
    this.listeners.set(event, entries.add(entry))
    return () => entries.delete(entry)
  }

  once<E extends keyof Events>(event: E, listener: Listener<Events[E]>): Unsubscribe {
    const off = this.on(event, (value) => {
      off()
      listener(value)
    })
    return off
  }

  emit<E extends keyof Events>(event: E, value: Events[E]): void {
    for (const listener of this.listeners.get(event) ?? []) {
      try {
        ;(listener as Listener<Events[E]>)(value)
      } catch (error) {
        reportError(error, `a listener of "${String(event)}"`)
      }
    }
  }

  removeAll(): void {
    for (const entries of this.listeners.values()) entries.clear()
  }
}
