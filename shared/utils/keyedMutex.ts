/** Lets one holder a key through at a time, the others in the order in which they came. Not re-entrant. */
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

  /** Gives the function that lets the next one in; calling it twice does no harm. */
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
