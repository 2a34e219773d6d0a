interface Entry<Value> {
  value: Value
  expiresAt: number
}

/** Keeps what was used last, and that not for ever. */
export class ExpiringCache<Value> {
  /** The least recently used first. */
  private readonly entries = new Map<string, Entry<Value>>()

  constructor(
    private readonly options: { max: number; ttl: number; renewsOnUse?: boolean },
    private readonly now: () => number = Date.now,
  ) {}

  get(key: string): Value | undefined {
    const entry = this.entries.get(key)
    if (!entry) return undefined
    if (entry.expiresAt <= this.now()) {
      this.entries.delete(key)
      return undefined
    }
    if (this.options.renewsOnUse !== false) this.set(key, entry.value)
    return entry.value
  }

  set(key: string, value: Value): void {
    const now = this.now()
    this.entries.delete(key)
    this.entries.set(key, { value, expiresAt: now + this.options.ttl })
    for (const [oldest, { expiresAt }] of this.entries) {
      if (this.entries.size <= this.options.max && expiresAt > now) break
      this.entries.delete(oldest)
    }
  }

  deleteAll(isMeant: (key: string) => boolean): void {
    for (const key of this.entries.keys()) if (isMeant(key)) this.entries.delete(key)
  }
}
