/** So often does QQ take an answer to one message: to private ones, to all others. */
const QQ_MAX_PASSIVE_REPLIES: Record<string, number> = { c2c: 4 }
const QQ_MAX_PASSIVE_REPLIES_DEFAULT = 5
/** And so long after it. What comes later must be sent as a message of its own, of which a bot has few. */
const QQ_PASSIVE_REPLY_TTL: Record<string, number> = { c2c: 60 * 60_000 }
const QQ_PASSIVE_REPLY_TTL_DEFAULT = 5 * 60_000
const QQ_MAX_PASSIVE_ENTRIES = 1000
/** QQ drops an answer whose number it has seen. */
const FIRST_OF_SUCCESSOR = 100

interface Entry {
  receivedAt: number
  first: number
  count: number
}

/** So many of them are left to the reply itself by what an agent says meanwhile. */
const KEPT_FOR_REPLY = 2

/** Which messages can still be answered. */
export class PassiveReplies {
  private readonly entries = new Map<string, Entry>()

  constructor(private readonly warn: (text: string) => void) {}

  add(chatId: string, messageId: string, first = 1): Entry {
    const entry = { receivedAt: Date.now(), first, count: 0 }
    this.entries.set(`${chatId}:${messageId}`, entry)
    if (this.entries.size > QQ_MAX_PASSIVE_ENTRIES) this.entries.delete(this.entries.keys().next().value!)
    return entry
  }

  /** The number of the next answer; nothing when the message can't be answered any more. */
  take(chatId: string, messageId: string): number | undefined {
    // Unknown are those that came before the channel was changed or the program started anew.
    const entry =
      this.entries.get(`${chatId}:${messageId}`) ?? this.add(chatId, messageId, FIRST_OF_SUCCESSOR)
    const { isLate, most } = this.look(chatId, entry)
    if (!isLate && entry.count < most) return entry.first + entry.count++
    const reason = isLate ? 'window lapsed' : `limit (${most} per msg_id) reached`
    this.warn(`QQ passive-reply ${reason}; falling back to active push`)
    return undefined
  }

  /** An answer to the chat's newest message that has one to spare, for what answers nothing by itself. */
  takeSpare(chatId: string): { msg_id: string; msg_seq: number } | undefined {
    const prefix = `${chatId}:`
    for (const [key, entry] of [...this.entries].toReversed()) {
      const { isLate, most } = this.look(chatId, entry)
      if (key.startsWith(prefix) && !isLate && entry.count < most - KEPT_FOR_REPLY)
        return { msg_id: key.slice(prefix.length), msg_seq: entry.first + entry.count++ }
    }
    return undefined
  }

  private look(chatId: string, { receivedAt }: Entry): { isLate: boolean; most: number } {
    const [kind = ''] = chatId.split(':', 1)
    return {
      isLate: Date.now() - receivedAt > (QQ_PASSIVE_REPLY_TTL[kind] ?? QQ_PASSIVE_REPLY_TTL_DEFAULT),
      most: QQ_MAX_PASSIVE_REPLIES[kind] ?? QQ_MAX_PASSIVE_REPLIES_DEFAULT,
    }
  }
}
