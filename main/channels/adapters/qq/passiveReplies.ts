/** So often does QQ take an answer to one message. */
const QQ_MAX_PASSIVE_REPLIES = 5
/** And so long after it. What comes later must be sent as a message of its own, of which a bot has few. */
const QQ_PASSIVE_REPLY_TTL: Record<string, number> = { c2c: 60 * 60_000 }
const QQ_PASSIVE_REPLY_TTL_DEFAULT = 5 * 60_000
const QQ_MAX_PASSIVE_ENTRIES = 1000

/** Which messages can still be answered. */
export class PassiveReplies {
  private readonly entries = new Map<string, { receivedAt: number; seq: number }>()

  constructor(private readonly warn: (text: string) => void) {}

  add(chatId: string, messageId: string): void {
    this.entries.set(`${chatId}:${messageId}`, { receivedAt: Date.now(), seq: 0 })
    if (this.entries.size > QQ_MAX_PASSIVE_ENTRIES) this.entries.delete(this.entries.keys().next().value!)
  }

  /** The number of the next answer, from 1; nothing when the message can't be answered any more. */
  take(chatId: string, messageId: string): number | undefined {
    const key = `${chatId}:${messageId}`
    const entry = this.entries.get(key)
    if (!entry) return undefined
    const [kind = ''] = chatId.split(':', 1)
    const isLate =
      Date.now() - entry.receivedAt > (QQ_PASSIVE_REPLY_TTL[kind] ?? QQ_PASSIVE_REPLY_TTL_DEFAULT)
    if (!isLate && entry.seq < QQ_MAX_PASSIVE_REPLIES) return (entry.seq += 1)
    this.entries.delete(key)
    const reason = isLate ? 'window lapsed' : `limit (${QQ_MAX_PASSIVE_REPLIES} per msg_id) reached`
    this.warn(`QQ passive-reply ${reason}; falling back to active push`)
    return undefined
  }
}
