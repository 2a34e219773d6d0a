import type { ChatChunk } from '@shared/ai/chat'

import type { FailedResult, StreamListener } from '../ai/stream/StreamListener'
import { loggerService } from '../core/logger'
import type { ChannelAdapter, MessageId } from './ChannelAdapter'
import { sanitizeChannelOutput, sanitizePartialOutput } from './content/sanitizeOutput'
import type { Reply } from './replies/Reply'

const logger = loggerService.withContext('ChannelAdapterListener')

interface Options {
  /** The channel's adapter as it is now: a channel that was changed meanwhile has another one, one switched off none. */
  findAdapter(): ChannelAdapter | undefined
  chatId: string
  replyToMessageId?: MessageId
  /** The program shall not end while it is delivered. */
  track?(delivery: Promise<void>): void
  /** Somebody else tells of failures. */
  suppressErrorMessage?: boolean
}

/** Brings one turn of an agent into one chat, while it grows and as a whole. */
export class ChannelAdapterListener implements StreamListener {
  readonly id = `channel:${crypto.randomUUID()}`
  /** Resolves when all is said, or could not be. The stream doesn't wait for it: platforms can be slow. */
  readonly delivered: Promise<void>
  private readonly end = Promise.withResolvers<void>()
  private text = ''
  /** Said when the agent itself says nothing. */
  private note = ''
  private isOver = false
  private reply: { adapter: ChannelAdapter; stream: Reply } | undefined

  constructor(private readonly options: Options) {
    this.delivered = this.end.promise
  }

  /** Also while the channel is switched off: somebody waits for the end of the turn. */
  isAlive = (): boolean => !this.isOver

  onChunk(chunk: ChatChunk): void {
    if (chunk.type === 'data-compaction-anchor') this.note = 'The agent has shortened what it remembers.'
    // What comes after a call of a tool is a new paragraph.
    if (chunk.type === 'text-start' && this.text.trim()) this.text += '\n\n'
    if (chunk.type !== 'text-delta' || !chunk.delta) return
    this.text += chunk.delta
    this.open()?.update(() => sanitizePartialOutput(this.text))
  }

  onDone(): void {
    void this.finish(sanitizeChannelOutput(this.text).text.trim() || this.note)
  }

  onPaused(): void {
    const said = sanitizePartialOutput(this.text).trim()
    void this.finish(said && `${said}\n\n_(stopped)_`)
  }

  onError({ error }: Pick<FailedResult, 'error'>): void {
    const { suppressErrorMessage } = this.options
    const reason = sanitizeChannelOutput(error.message || 'Unknown error').text
    void this.deliver((reply) => (suppressErrorMessage ? reply.drop() : reply.fail(reason)))
  }

  /** The turn goes on without it, or never began. */
  onRemoved(): void {
    void this.deliver((reply) => reply.drop())
  }

  private async finish(text: string): Promise<void> {
    const { chatId } = this.options
    if (!text) logger.warn('ChannelAdapterListener.onDone with empty text', { chatId })
    await this.deliver((reply) => (text ? reply.finish(text) : reply.drop()))
  }

  private async deliver(end: (reply: Reply) => void | Promise<void>): Promise<void> {
    if (this.isOver) return
    this.isOver = true
    const { chatId, track } = this.options
    track?.(this.delivered)
    try {
      const reply = this.open()
      if (reply) await end(reply)
    } catch (error) {
      logger.error('Failed to deliver message to channel', { chatId, error })
      this.options.findAdapter()?.log.error('Failed to deliver an answer', { error })
    } finally {
      this.end.resolve()
    }
  }

  private open(): Reply | undefined {
    const adapter = this.options.findAdapter()
    if (!adapter) {
      this.reply?.stream.drop()
      return undefined
    }
    // One that was replaced still knows the message that it has begun.
    this.reply ??= { adapter, stream: adapter.openReply(this.options.chatId, this.options) }
    return this.reply.stream
  }
}
