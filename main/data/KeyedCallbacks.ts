/** Callbacks by the key that they follow. */
export class KeyedCallbacks<Key extends string, Callback extends (...args: never[]) => void> {
  private readonly callbacks = new Map<Key, Set<{ call: Callback }>>()

  /** Gives the function that ends the subscription. */
  add(key: Key, callback: Callback): () => void {
    // An entry of its own lets one function subscribe twice.
    const entry = { call: callback }
    const entries = this.callbacks.get(key) ?? new Set()
    this.callbacks.set(key, entries.add(entry))
    return () => {
      entries.delete(entry)
      if (!entries.size && this.callbacks.get(key) === entries) this.callbacks.delete(key)
    }
  }

  /** A list of its own: who comes or goes during a round does not change it. */
  of(key: Key): Callback[] {
    return Array.from(this.callbacks.get(key) ?? [], (entry) => entry.call)
  }

  keys(): Key[] {
    return [...this.callbacks.keys()]
  }

  /** Of one key, or of all together. */
  count(key?: Key): number {
    if (key !== undefined) return this.callbacks.get(key)?.size ?? 0
    return [...this.callbacks.values()].reduce((sum, entries) => sum + entries.size, 0)
  }

  clear(): void {
    this.callbacks.clear()
  }
}
