import type { Unsubscribe } from '@shared/ipc/bridge'

interface AutoSaverOptions<Values, Patch> {
  /** The values of the record as they are stored. */
  values: Values
  /** Returns the changes that have to be saved; null when there are none. */
  diff: (stored: Values, values: Values) => Patch | null
  /** Saves changes and resolves to the values that are stored then. */
  save: (patch: Patch) => Promise<Values>
  onError: (error: unknown) => void
}

export interface AutoSavedState<Values> {
  values: Values
  /** Why the last change isn't stored. */
  error?: unknown
}

const DELAY_MS = 500

/**
 * Saves a record while it is being edited: half a second after the last change (debounced), one save at a time. A
 * change that the service rejects is reported once, and sent again only together with another change.
 */
export class AutoSaver<Values extends object, Patch> {
  private state: AutoSavedState<Values>
  private stored: Values
  private refused?: string
  private timer?: ReturnType<typeof setTimeout>
  private running?: Promise<void>
  private readonly listeners = new Set<() => void>()

  constructor(private readonly options: AutoSaverOptions<Values, Patch>) {
    this.stored = options.values
    this.state = { values: options.values }
  }

  readonly getState = (): AutoSavedState<Values> => this.state
  readonly subscribe = (listener: () => void): Unsubscribe => {
    this.listeners.add(listener)
    return () => void this.listeners.delete(listener)
  }

  readonly change = (changes: Partial<Values>): void => {
    this.set({ ...this.state, values: { ...this.state.values, ...changes } })
    clearTimeout(this.timer)
    this.timer = setTimeout(() => void this.flush(), DELAY_MS)
  }

  /** Takes over values that were stored elsewhere, unless there are unsaved changes here. */
  readonly follow = (stored: Values): void => {
    const { diff } = this.options
    if (diff(this.stored, this.state.values) !== null || diff(this.stored, stored) === null) return
    this.stored = stored
    this.set({ values: stored })
  }

  /** Saves all unsaved changes now. Resolves when they are stored or rejected. */
  readonly flush = (): Promise<void> => {
    clearTimeout(this.timer)
    this.running ??= this.saveAll().finally(() => (this.running = undefined))
    return this.running
  }

  private async saveAll(): Promise<void> {
    for (let last: string | undefined; ;) {
      const patch = this.options.diff(this.stored, this.state.values)
      const key = JSON.stringify(patch)
      // The same patch again means that the service stores another value than it was given, which is accepted.
      if (patch === null || key === this.refused || key === last) return
      last = key
      this.refused = undefined
      try {
        this.stored = await this.options.save(patch)
        this.set({ values: this.state.values })
      } catch (error) {
        this.refused = key
        this.set({ ...this.state, error })
        this.options.onError(error)
      }
    }
  }

  private set(state: AutoSavedState<Values>): void {
    this.state = state
    for (const listener of this.listeners) listener()
  }
}
