import { delay } from '@shared/utils/delay'

import type { ChannelLogger, MessageId } from '../ChannelAdapter'
import { timing } from '../timing'
import { FlushController } from './FlushController'
import type { Reply } from './Reply'
import { cutToLength, splitToFit } from './splitMessage'

/** How one message of a chat is made to grow. */
export interface GrowingMessage {
  /** Of the text as the platform gets it. */
  maxLength: number
  /** Platforms refuse who edits too often. */
  everyMs: number
  /** Nothing when the platform doesn't say which message it became. */
  create(text: string): Promise<MessageId | undefined>
  edit(id: MessageId, text: string): Promise<void>
  /** The last edit, where the platform must be told that it is the last. */
  complete?(id: MessageId, text: string): Promise<void>
  /** An ordinary message, for what doesn't fit into the first one; or all of it, in as many as it needs. */
  send(text: string): Promise<void>
  /** No answer comes after all. */
  drop?(): void
  /** It disappears by itself, and all of the answer must be sent. */
  isDraft?: boolean
  /** Into what the platform writes. */
  format?(text: string): string
  log: ChannelLogger
}

/** One message that the reader sees growing. In the end it holds the first piece of the answer; the others follow it. */
export class GrowingReply implements Reply {
  private read: () => string = () => ''
  private id: MessageId | undefined
  /** The platform didn't take the first piece: all comes at the end. */
  private isHopeless = false
  private readonly flush: FlushController

  constructor(private readonly message: GrowingMessage) {
    this.flush = new FlushController(() => this.show(), message.everyMs)
  }

  update(read: () => string): void {
    this.read = read
    if (!this.isHopeless) this.flush.update()
  }

  async finish(text: string): Promise<void> {
    await this.flush.complete()
    if (this.id === undefined || this.message.isDraft) return this.message.send(text)
    const [first = '', ...others] = splitToFit(text, this.message.maxLength, this.format)
    try {
      await this.complete(this.id, this.format(first))
    } catch (error) {
      this.message.log.warn('Failed to finalize the streaming message', { error })
      return this.message.send(text)
    }
    for (const piece of others) {
      await delay(timing.betweenPiecesMs)
      await this.message.send(piece)
    }
  }

  fail(reason: string): Promise<void> {
    const said = this.read().trim()
    return this.finish(said ? `${said}\n\n---\n**Error**: ${reason}` : `Error: ${reason}`)
  }

  drop(): void {
    void this.flush.complete()
    this.message.drop?.()
  }

  private async show(): Promise<void> {
    const text = cutToLength(this.format(this.read()), this.message.maxLength)
    if (!text.trim()) return
    if (this.id !== undefined) return this.message.edit(this.id, text)
    try {
      this.id = await this.message.create(text)
    } catch (error) {
      this.message.log.warn('Failed to create the streaming message', { error })
    }
    this.isHopeless = this.id === undefined
  }

  private complete(id: MessageId, text: string): Promise<void> {
    return this.message.complete ? this.message.complete(id, text) : this.message.edit(id, text)
  }

  private readonly format = (text: string): string => this.message.format?.(text) ?? text
}
