/** A lock for each key: one holder at a time, the others wait in order. Not re-entrant. */
export class KeyedMutex {
  private readonly last = new Map<string, Promise<void>>()

  async runExclusive<T>(key: string, work: () => T | Promise<T>): Promise<T> {
    const release = await this.acquire(key)
    try {
      return await work()
    } finally {
      release()
    }
  }

  /** Waits for the lock and returns the function that releases it; calling that twice does no harm. */
  async acquire(key: string): Promise<() => void> {
    const before = this.last.get(key)
    const { promise, resolve } = Promise.withResolvers<void>()
    this.last.set(key, promise)
    await before
    return () => {
      if (this.last.get(key) === promise) this.last.delete(key)
      resolve()
    }
  }
}
