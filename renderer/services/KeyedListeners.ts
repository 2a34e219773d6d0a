/** Who wants to know when what stands under a key has changed. */
export class KeyedListeners<Key = string> {
  private readonly byKey = new Map<Key, Set<() => void>>()

  add(key: Key, listener: () => void): () => void {
    const listeners = this.byKey.get(key) ?? new Set()
    this.byKey.set(key, listeners.add(listener))
    return () => {
      if (listeners.delete(listener) && !listeners.size) this.byKey.delete(key)
    }
  }

  has = (key: Key): boolean => this.byKey.has(key)

  tell(key: Key): void {
    for (const listener of this.byKey.get(key) ?? []) listener()
  }

  clear(): void {
    this.byKey.clear()
  }
}
