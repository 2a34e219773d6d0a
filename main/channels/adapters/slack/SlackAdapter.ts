import { delay } from '@shared/utils/delay'

import { hasMatchingConfiguredOrigin } from '../../../web/remoteFetch'
import { ChannelAdapter, type FileAttachment, type MessageId, type SendOptions } from '../../ChannelAdapter'
import { downloadMedia, type MediaSource } from '../../content/downloads'
import { holdSocket } from '../../holdSocket'
import { MissingKeyError } from '../../keepConnected'
import { DELIVERY_PATIENCE_MS, platformFetch } from '../../platformFetch'
import { hostOf } from '../../platformHosts'
import { GrowingReply } from '../../replies/GrowingReply'
import type { Reply } from '../../replies/Reply'
import { Threads } from '../../replies/Threads'
import { splitToFit } from '../../replies/splitMessage'
import { timing } from '../../timing'
import { SlackApi, type SlackCommand, type SlackEnvelope, type SlackEvent, type SlackFile } from './slackApi'
import { fromSlackMarkdown, toSlackMarkdown } from './slackMarkdown'

const SLACK_MAX_LENGTH = 4000
const SLACK_STREAM_THROTTLE_MS = 1500
const PING_EVERY_MS = 30_000
/** An answer doesn't wait longer for the name of who has asked. */
const NAME_PATIENCE_MS = 5000
/** What is put on a message until it is answered; Slack shows nobody that a bot is typing. */
const WORKING = 'eyes'

/** Messages that people write; all others tell of edits, joins and the like. The last one stands in a thread and in its channel. */
const WRITTEN: ReadonlySet<string | undefined> = new Set([undefined, 'file_share', 'thread_broadcast'])

const delivery = { patienceMs: DELIVERY_PATIENCE_MS, isRepeatable: true }

/** Slack hands its events over a socket that the bot opens; the computer need not be reachable from outside. */
export class SlackAdapter extends ChannelAdapter<'slack'> {
  private readonly bot = new SlackApi(this.config.bot_token, 'bot token')
  private readonly app = new SlackApi(this.config.app_token, 'app-level token')
  private readonly userNames = new Map<string, string>()
  /** By channel, the messages that show that they are being answered. */
  private readonly marked = new Map<string, Map<string, Promise<void>>>()
  private readonly threads = new Threads<string>()
  protected override readonly allowListKind = 'channels'

  protected async hold(signal: AbortSignal, connected: () => void): Promise<void> {
    if (!this.config.bot_token) throw new MissingKeyError('Slack bot token (xoxb-...) is required')
    if (!this.config.app_token) {
      throw new MissingKeyError('Slack app-level token (xapp-...) is required for Socket Mode')
    }
    const { user_id, user } = await this.bot.call<{ user_id: string; user: string }>(
      'auth.test',
      {},
      { signal },
    )
    const { url } = await this.app.call<{ url: string }>('apps.connections.open', {}, { signal })
    const { code } = await holdSocket<SlackEnvelope>(
      url,
      signal,
      (envelope, socket) => {
        const { envelope_id } = envelope
        if (envelope_id) socket.send({ envelope_id })
        switch (envelope.type) {
          case 'hello':
            this.log.info(`Connected as @${user}`)
            return connected()
          case 'disconnect':
            this.log.info('Slack requested disconnect, will reconnect')
            return socket.close()
          case 'events_api':
            return void this.read(envelope.payload.event, user_id).catch(this.tellOfFault)
          case 'slash_commands':
            return void this.readCommand(envelope.payload).catch(this.tellOfFault)
        }
      },
      { pingEveryMs: PING_EVERY_MS },
    )
    throw new Error(`The connection was closed with code ${code}`)
  }

  // ---- what comes in --------------------------------------------------------------------------------------

  private readonly tellOfFault = (error: unknown): void =>
    this.log.error('Failed to read a message', { error })

  /** What this bot and others say comes, too. */
  private async read(event: SlackEvent, ownId: string): Promise<void> {
    const { type, subtype, channel, ts, thread_ts, user = '', bot_id } = event
    const { text = '', files = [] } = event
    if (type !== 'message' || !WRITTEN.has(subtype) || bot_id || user === ownId) return
    const written = fromSlackMarkdown(text)
    if (!written && files.length === 0) return
    if (thread_ts) this.threads.remember(channel, ts, thread_ts)
    const known = this.userNames.get(user)
    await this.receive(
      { chatId: channel, userId: user, userName: known ?? user, text: written, messageId: ts },
      files.length > 0 ? () => downloadMedia(files.map(this.locate), this.log) : undefined,
      user && !known ? () => this.findName(user) : undefined,
    )
  }

  private async readCommand({ command, text, channel_id, user_id, user_name }: SlackCommand): Promise<void> {
    const line = [command, text].filter(Boolean).join(' ')
    await this.receive({ chatId: channel_id, userId: user_id, userName: user_name, text: line })
  }

  private async findName(user: string): Promise<string> {
    try {
      const answer = await this.bot.read<{ user: { real_name?: string; name?: string } }>(
        'users.info',
        { user },
        { signal: AbortSignal.timeout(NAME_PATIENCE_MS) },
      )
      const name = answer.user.real_name || answer.user.name || user
      this.userNames.set(user, name)
      return name
    } catch (error) {
      this.log.debug('Failed to ask for the name of a person', { error })
      return user
    }
  }

  private readonly locate = ({ url_private = '', name, mimetype = '', size }: SlackFile): MediaSource => {
    const host = hostOf('SLACK_API_URL')
    const { protocol, hostname } = new URL(url_private)
    // Files can lie elsewhere, where nobody may see the token.
    const isSlack = protocol === 'https:' && /(?:^|\.)slack\.com$/.test(hostname)
    const isOwn = isSlack || hasMatchingConfiguredOrigin(new URL(url_private), host)
    return {
      url: url_private,
      filename: name,
      size,
      host,
      ...(isOwn && { headers: this.bot.authorization }),
      // Whoever may not read files gets the page on which people sign in.
      isPage: mimetype === 'text/html',
    }
  }

  // ---- what goes out --------------------------------------------------------------------------------------

  async sendMessage(channel: string, text: string, { replyToMessageId }: SendOptions = {}): Promise<void> {
    const thread_ts = this.threadOf(channel, replyToMessageId)
    this.unmark(channel, replyToMessageId)
    for (const [index, piece] of splitToFit(text, SLACK_MAX_LENGTH, toSlackMarkdown).entries()) {
      if (index > 0) await delay(timing.betweenPiecesMs)
      await this.post(channel, toSlackMarkdown(piece), thread_ts)
    }
  }

  /** Slack knows by the id of its sender a message that it has taken already. */
  private async post(channel: string, text: string, thread_ts?: string): Promise<MessageId> {
    const message = { channel, text, thread_ts, client_msg_id: crypto.randomUUID() }
    return (await this.bot.call<{ ts: string }>('chat.postMessage', message, delivery)).ts
  }

  override openReply(channel: string, options: SendOptions = {}): Reply {
    return new GrowingReply({
      maxLength: SLACK_MAX_LENGTH,
      everyMs: SLACK_STREAM_THROTTLE_MS,
      format: toSlackMarkdown,
      create: async (text) => {
        const ts = await this.post(channel, text, this.threadOf(channel, options.replyToMessageId))
        this.unmark(channel, options.replyToMessageId)
        return ts
      },
      edit: (ts, text) => this.bot.call('chat.update', { channel, ts, text }),
      complete: (ts, text) => this.bot.call('chat.update', { channel, ts, text }, delivery),
      send: (text) => this.sendMessage(channel, text, options),
      drop: () => this.unmark(channel, options.replyToMessageId),
      log: this.log,
    })
  }

  override async sendFile(channel_id: string, { filename, data }: FileAttachment): Promise<void> {
    const body = Buffer.from(data, 'base64')
    const place = await this.bot.read<{ upload_url: string; file_id: string }>('files.getUploadURLExternal', {
      filename,
      length: String(body.length),
    })
    const { ok, status } = await platformFetch(place.upload_url, {
      method: 'POST',
      body,
      timeoutMs: 5 * 60_000,
    })
    if (!ok) throw new Error(`Slack did not take the file: HTTP ${status}`)
    const files = [{ id: place.file_id, title: filename }]
    const thread_ts = this.threadOf(channel_id)
    await this.bot.call('files.completeUploadExternal', { files, channel_id, thread_ts })
  }

  /** What goes out in the middle of an answer belongs to the question that waits for it. */
  private threadOf(channel: string, answered?: MessageId): string | undefined {
    const question = answered ?? [...(this.marked.get(channel)?.keys() ?? [])].at(-1)
    return this.threads.find(channel, question)
  }

  // ---- who waits for an answer ------------------------------------------------------------------------------

  protected override acknowledge(channel: string, messageId: MessageId | undefined): void {
    if (messageId === undefined) return
    const timestamp = String(messageId)
    const marks = this.marked.get(channel) ?? new Map<string, Promise<void>>()
    this.marked.set(channel, marks.set(timestamp, this.react('add', channel, timestamp)))
  }

  /** All up to the one that is answered. */
  private unmark(channel: string, answered: MessageId | undefined): void {
    if (answered === undefined) return
    const marks = this.marked.get(channel) ?? new Map<string, Promise<void>>()
    for (const [timestamp, added] of marks) {
      if (timestamp > String(answered)) continue
      marks.delete(timestamp)
      void added.then(() => this.react('remove', channel, timestamp))
    }
  }

  /** An app can do without the right to it. */
  private async react(what: 'add' | 'remove', channel: string, timestamp: string): Promise<void> {
    await this.bot
      .call(`reactions.${what}`, { channel, timestamp, name: WORKING })
      .catch((error) => this.log.debug(`Failed to ${what} a reaction`, { error }))
  }
}
