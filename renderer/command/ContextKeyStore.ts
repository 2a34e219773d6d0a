import { ContextKeyService } from '@shared/command'

interface ScopedValue {
  id: number
  value: unknown
}

/**
 * The context keys of a window. Pages lay values over the basic ones for as long as they are shown; of several
 * values for one key the newest counts.
 */
export class ContextKeyStore {
  private readonly base = new ContextKeyService()
  private readonly scoped = new Map<string, ScopedValue[]>()
  private readonly listeners = new Set<() => void>()
  private snapshot: ReadonlyMap<string, unknown> = new Map()
  private nextId = 0

  constructor(values: Readonly<Record<string, unknown>> = {}) {
    this.setBase(values)
  }

  setBase(values: Readonly<Record<string, unknown>>): void {
    this.base.update(values)
    this.publish()
  }

  /** The returned function takes exactly this value back. */
  register = (key: string, value: unknown): (() => void) => {
    const entry = { id: this.nextId++, value }
    this.scoped.set(key, [...(this.scoped.get(key) ?? []), entry])
    this.publish()
    return () => {
      const values = this.scoped.get(key)
      if (!values?.includes(entry)) return
      const others = values.filter((other) => other !== entry)
      if (others.length) this.scoped.set(key, others)
      else this.scoped.delete(key)
      this.publish()
    }
  }

  getSnapshot = (): ReadonlyMap<string, unknown> => this.snapshot

  subscribe = (listener: () => void): (() => void) => {
    this.listeners.add(listener)
    return () => void this.listeners.delete(listener)
  }

  private publish(): void {
    const newest = [...this.scoped].map(([key, values]) => [key, values.at(-1)!.value] as const)
    this.snapshot = new Map([...this.base.snapshot(), ...newest])
    for (const listener of this.listeners) listener()
  }
}
