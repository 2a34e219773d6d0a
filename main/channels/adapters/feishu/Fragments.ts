const MOST_UNFINISHED = 50

/** Long events come in several frames. */
export class Fragments {
  private readonly unfinished = new Map<string, (Uint8Array | undefined)[]>()

  /** The whole event, once nothing of it is missing. */
  add({ message_id = '', sum, seq }: Record<string, string>, payload: Uint8Array): Buffer | undefined {
    const [count, index] = [Number(sum ?? 1), Number(seq ?? 0)]
    if (count === 1) return Buffer.from(payload)
    const parts = this.unfinished.get(message_id) ?? []
    parts[index] = payload
    this.unfinished.set(message_id, parts)
    if (this.unfinished.size > MOST_UNFINISHED) this.unfinished.delete(this.unfinished.keys().next().value!)
    const present = parts.filter((part) => part !== undefined)
    if (present.length < count) return undefined
    this.unfinished.delete(message_id)
    return Buffer.concat(present)
  }
}
