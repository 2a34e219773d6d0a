/** Who wants to hear of what stands under a key. */
export class KeyedListeners<Key = string, Args extends unknown[] = []> {
  private readonly byKey = new Map<Key, Set<(...args: Args) => void>>()

  add(key: Key, listener: (...args: Args) => void): () => void {
    const listeners = this.byKey.get(key) ?? new Set()
    this.byKey.set(key, listeners.add(listener))
    return () => {
      if (listeners.delete(listener) && !listeners.size) this.byKey.delete(key)
    }
  }

  has = (key: Key): boolean => this.byKey.has(key)

  /** Listeners may leave while they are called. */
  tell(key: Key, ...args: Args): void {
    for (const listener of this.byKey.get(key) ?? []) this.call(listener, args)
  }

  clear(): void {
    this.byKey.clear()
  }

  protected call(listener: (...args: Args) => void, args: Args): void {
    listener(...args)
  }
}
