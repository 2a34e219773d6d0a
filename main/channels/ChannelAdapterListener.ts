import type { ChatChunk } from '@shared/ai/chat'
import { LiveMessage } from '@shared/ai/LiveMessage'
import type { DataPart } from '@shared/data/message'
import { withoutSourceMarks } from '@shared/markdown/sourceMarks'
import { hideInAddresses } from '@shared/utils/addressSecrets'

import { t } from '../core/i18n'
import type { ExecutionResult, FailedResult, StreamListener } from '../ai/stream/StreamListener'
import { loggerService } from '../core/logger'
import type { ChannelAdapter, MessageId } from './ChannelAdapter'
import { sanitizeChannelOutput, sanitizePartialOutput } from './content/sanitizeOutput'
import type { Reply } from './replies/Reply'

const logger = loggerService.withContext('ChannelAdapterListener')

interface Options {
  /**
   * The channel's adapter as it is now: a channel that was changed meanwhile has another one, which may not know the chat any
   * more; one switched off has none.
   */
  findAdapter(): ChannelAdapter | undefined
  chatId: string
  replyToMessageId?: MessageId
  /** The program shall not end while it is delivered. */
  track?(delivery: Promise<void>): void
  /** Somebody else tells of failures. */
  suppressErrorMessage?: boolean
}

/** Why an answer that looks complete is not. */
export const describeCut = (reason: DataPart<'cut'>['data']['reason']): string =>
  t(`channels.cut.${reason.replace('-', '_')}`)

/** Brings one turn of an agent into one chat, while it grows and as a whole. */
export class ChannelAdapterListener implements StreamListener {
  readonly id = `channel:${crypto.randomUUID()}`
  /** Resolves when all is said, or could not be. The stream doesn't wait for it: platforms can be slow. */
  readonly delivered: Promise<void>
  /** Whether the chat hears anything at its end. */
  hasAnswer = false
  private readonly end = Promise.withResolvers<void>()
  private readonly answer = new LiveMessage()
  private isOver = false
  private reply: { adapter: ChannelAdapter; stream: Reply } | undefined

  constructor(private readonly options: Options) {
    this.delivered = this.end.promise
  }

  /** Also while the channel is switched off: somebody waits for the end of the turn. */
  isAlive = (): boolean => !this.isOver

  onChunk(chunk: ChatChunk): void {
    this.answer.add(chunk)
    if (chunk.type === 'text-delta') this.open()?.update(() => sanitizePartialOutput(this.readText()))
  }

  onDone(): void {
    const said = sanitizeChannelOutput(this.readText()).text.trim()
    const parts = this.answer.read()
    const cut = parts.find((part) => part.type === 'data-cut')
    const isShortened = !said && parts.some(({ type }) => type === 'data-compaction-anchor')
    const note = cut ? `_(${describeCut(cut.data.reason)})_` : isShortened && t('channels.compacted')
    void this.finish([said, note].filter(Boolean).join('\n\n'))
  }

  onPaused({ error }: Pick<ExecutionResult, 'error'>): void {
    // Nobody wanted it.
    if (error) return this.onError({ error })
    const said = sanitizePartialOutput(this.readText()).trim()
    void this.finish(said && `${said}\n\n_(${t('channels.stopped')})_`)
  }

  onError({ error }: Pick<FailedResult, 'error'>): void {
    const { suppressErrorMessage } = this.options
    const reason = sanitizeChannelOutput(hideInAddresses(error.message || t('channels.unknown_error'))).text
    this.hasAnswer = !suppressErrorMessage
    void this.deliver((reply) => (suppressErrorMessage ? reply.drop() : reply.fail(reason)))
  }

  /** The turn goes on without it, or never began. */
  onRemoved(): void {
    void this.deliver((reply) => reply.drop())
  }

  /** What comes after a call of a tool is a new paragraph. The marks of sources lead somewhere in our own windows only. */
  private readText(): string {
    const texts = this.answer.read().flatMap((part) => (part.type === 'text' ? part.text : []))
    const said = texts.filter((text) => text.trim()).join('\n\n')
    return withoutSourceMarks(said)
  }

  private async finish(text: string): Promise<void> {
    const { chatId } = this.options
    if (!text) logger.warn('ChannelAdapterListener.onDone with empty text', { chatId })
    this.hasAnswer = text !== ''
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
    if (!adapter?.admits(this.options.chatId)) {
      this.reply?.stream.drop()
      return undefined
    }
    // One that was replaced still knows the message that it has begun.
    this.reply ??= { adapter, stream: adapter.openReply(this.options.chatId, this.options) }
    return this.reply.stream
  }
}
