import { delay } from '@shared/utils/delay'

import { ChannelAdapter, type FileAttachment, type MessageId } from '../../ChannelAdapter'
import { SLASH_COMMANDS } from '../../chatSessions'
import { downloadMedia } from '../../content/downloads'
import { type HeldSocket, holdSocket } from '../../holdSocket'
import { RefusedError } from '../../keepConnected'
import { DELIVERY_PATIENCE_MS } from '../../platformFetch'
import { hostOf } from '../../platformHosts'
import { GrowingReply } from '../../replies/GrowingReply'
import type { Reply } from '../../replies/Reply'
import { splitMessage } from '../../replies/splitMessage'
import { timing } from '../../timing'
import {
  DiscordApi,
  type DiscordFrame,
  type DiscordInteraction,
  type DiscordMessage,
  type DiscordUser,
  type Gateway,
  refusedToken,
} from './discordApi'

const DISCORD_MAX_LENGTH = 2000
const DISCORD_STREAM_THROTTLE_MS = 1200

const OP_DISPATCH = 0
const OP_HEARTBEAT = 1
const OP_IDENTIFY = 2
const OP_RESUME = 6
const OP_RECONNECT = 7
const OP_INVALID_SESSION = 9
const OP_HELLO = 10
const OP_HEARTBEAT_ACK = 11

/** Servers, messages there, their reactions, direct messages, and what they say. */
const INTENTS = 1 | 512 | 1024 | 4096 | 32_768
/** Any code but 1000 and 1001 leaves the session to be resumed. */
const CLOSE_TO_RESUME = 4000

/** The sequence number was wrong, or the session has lasted too long. */
const NOT_RESUMABLE: ReadonlySet<number> = new Set([4007, 4009])
const CLOSE_REASONS: Readonly<Record<number, string>> = {
  4013: 'Discord refuses what the bot wants to hear of',
  4014: 'Discord gives the bot no texts: switch on "Message Content Intent" for it in the developer portal',
}

const INTERACTION_TYPE_APPLICATION_COMMAND = 2
const INTERACTION_CALLBACK_CHANNEL_MESSAGE = 4
const INTERACTION_CALLBACK_DEFERRED_CHANNEL_MESSAGE = 5
/** Seen by nobody but who has asked. */
const DISCORD_FLAG_EPHEMERAL = 64

const delivery = { patienceMs: DELIVERY_PATIENCE_MS }

/** What it takes to go on after a break without having missed anything. */
interface Session {
  id: string
  /** Nothing when it could not be reached there. */
  url?: string
}

export class DiscordAdapter extends ChannelAdapter<'discord'> {
  private readonly api = new DiscordApi(this.config.bot_token)
  private session: Session | undefined
  private lastSeq: number | null = null
  protected override readonly allowListName = 'Allowed Channel IDs'

  /** Discord's own menu copies the bare number of a channel. */
  override admits(chatId: string): boolean {
    return this.notifyChatIds.some((allowed) => allowed === chatId || allowed === bareIdOf(chatId))
  }

  // ---- the connection -------------------------------------------------------------------------------------

  protected async hold(signal: AbortSignal, connected: () => void): Promise<void> {
    if (!this.config.bot_token) throw new RefusedError('Discord bot token is required')
    const url = this.session?.url ?? (await this.findGateway(signal))
    const line = new AbortController()
    let isOpen = false
    let isAnswered = true
    const beat = (socket: HeldSocket) => socket.send({ op: OP_HEARTBEAT, d: this.lastSeq })
    const keepBeating = async (socket: HeldSocket, everyMs: number) => {
      // Not all bots of the world at once, after Discord has been away.
      await delay(everyMs * Math.random(), line.signal)
      for (;;) {
        if (!isAnswered) {
          this.log.warn('Discord heartbeat not acked, reconnecting')
          return socket.close(CLOSE_TO_RESUME)
        }
        isAnswered = false
        beat(socket)
        await delay(everyMs, line.signal)
      }
    }
    const onFrame = ({ op, d, s, t }: DiscordFrame, socket: HeldSocket) => {
      if (typeof s === 'number') this.lastSeq = s
      switch (op) {
        case OP_HELLO:
          isOpen = true
          void keepBeating(socket, (d as { heartbeat_interval: number }).heartbeat_interval).catch(() => {}) // The line has ended.
          return this.greet(socket)
        case OP_HEARTBEAT:
          return beat(socket)
        case OP_HEARTBEAT_ACK:
          isAnswered = true
          return
        case OP_RECONNECT:
          return socket.close(CLOSE_TO_RESUME)
        case OP_INVALID_SESSION:
          if (d !== true) this.forgetSession()
          return void delay(timing.greetAgainMs * (0.2 + 0.8 * Math.random()), line.signal).then(
            () => this.greet(socket),
            () => {}, // The line has ended.
          )
        case OP_DISPATCH:
          return this.hear(t, d, connected)
      }
    }
    try {
      const { code } = await holdSocket(`${url}?v=10&encoding=json`, signal, onFrame)
      if (code === 4004) throw refusedToken()
      if (NOT_RESUMABLE.has(code)) this.forgetSession()
      throw new Error(CLOSE_REASONS[code] ?? `The connection was closed with code ${code}`)
    } catch (error) {
      // Where it was to be resumed nobody may answer any more.
      if (!isOpen && this.session) this.session.url = undefined
      throw error
    } finally {
      line.abort()
    }
  }

  /** Whoever greets too often in a day gets a new token. */
  private async findGateway(signal: AbortSignal): Promise<string> {
    const { url, session_start_limit } = await this.api.call<Gateway>('GET', '/gateway/bot', undefined, {
      signal,
    })
    if (session_start_limit?.remaining === 0) {
      const { reset_after } = session_start_limit
      this.log.warn(
        `The bot has connected too often today, and waits for ${Math.ceil(reset_after / 60_000)} minutes`,
      )
      await delay(reset_after, signal)
    }
    return url
  }

  private greet(socket: HeldSocket): void {
    const { bot_token: token } = this.config
    if (this.session) {
      return socket.send({ op: OP_RESUME, d: { token, session_id: this.session.id, seq: this.lastSeq } })
    }
    const properties = { os: process.platform, browser: 'zentri-studio', device: 'zentri-studio' }
    socket.send({ op: OP_IDENTIFY, d: { token, intents: INTENTS, properties } })
  }

  private forgetSession(): void {
    this.session = undefined
    this.lastSeq = null
  }

  // ---- what comes in --------------------------------------------------------------------------------------

  private hear(event: string | null | undefined, data: unknown, connected: () => void): void {
    switch (event) {
      case 'READY': {
        const { session_id, resume_gateway_url, application, user } = data as {
          session_id: string
          resume_gateway_url: string
          application: { id: string }
          user: DiscordUser
        }
        this.session = { id: session_id, url: resume_gateway_url }
        this.log.info(`Connected as @${user.username}`)
        void this.registerSlashCommands(application.id)
        return connected()
      }
      case 'RESUMED':
        this.log.info('Discord session resumed')
        return connected()
      case 'MESSAGE_CREATE':
        return void this.read(data as DiscordMessage)
      case 'INTERACTION_CREATE':
        return void this.answerInteraction(data as DiscordInteraction)
    }
  }

  private async read(message: DiscordMessage): Promise<void> {
    const { id, author, content = '', attachments = [] } = message
    if (author.bot) return
    const text = content.replace(/<@!?\d+>/g, '').trim()
    if (!text && attachments.length === 0) return
    const host = hostOf('DISCORD_API_URL')
    await this.receive(
      { ...describeSender(message, author), text, messageId: id },
      attachments.length > 0
        ? () =>
            downloadMedia(
              attachments.map(({ url, filename, size }) => ({ url, filename, size, host })),
              this.log,
            )
        : undefined,
    )
  }

  /** Discord wants an answer within three seconds; what the command does is told in the chat. */
  private async answerInteraction(interaction: DiscordInteraction): Promise<void> {
    const { id, token, type, application_id, data, member, user = member?.user } = interaction
    if (type !== INTERACTION_TYPE_APPLICATION_COMMAND || !data || !user) return
    const sender = describeSender(interaction, user)
    const answer = (callback: number, content?: string) =>
      this.api.call('POST', `/interactions/${id}/${token}/callback`, {
        type: callback,
        data: { content, flags: DISCORD_FLAG_EPHEMERAL },
      })
    try {
      if (data.name === 'whoami') {
        await answer(INTERACTION_CALLBACK_CHANNEL_MESSAGE, this.describeChat(sender.chatId))
        return
      }
      if (!this.admits(sender.chatId)) {
        await answer(INTERACTION_CALLBACK_CHANNEL_MESSAGE, 'This bot is not enabled in this channel.')
        return
      }
      await answer(INTERACTION_CALLBACK_DEFERRED_CHANNEL_MESSAGE)
      await this.api.call('DELETE', `/webhooks/${application_id}/${token}/messages/@original`)
    } catch (error) {
      this.log.warn('Failed to answer a command', { error })
    }
    await this.receive({ ...sender, text: `/${data.name}`, messageId: id })
  }

  private async registerSlashCommands(applicationId: string): Promise<void> {
    try {
      await this.api.call('PUT', `/applications/${applicationId}/commands`, SLASH_COMMANDS)
    } catch (error) {
      this.log.warn('Failed to register slash commands', { error })
    }
  }

  // ---- what goes out --------------------------------------------------------------------------------------

  async sendMessage(chatId: string, text: string): Promise<void> {
    for (const [index, piece] of splitMessage(text, DISCORD_MAX_LENGTH).entries()) {
      if (index > 0) await delay(timing.betweenPiecesMs)
      await this.api.call('POST', messagesOf(chatId), { content: piece, allowed_mentions }, delivery)
    }
  }

  override openReply(chatId: string): Reply {
    const edit = (id: MessageId, content: string, patience = {}) =>
      this.api.call<void>('PATCH', `${messagesOf(chatId)}/${id}`, { content, allowed_mentions }, patience)
    return new GrowingReply({
      maxLength: DISCORD_MAX_LENGTH,
      everyMs: DISCORD_STREAM_THROTTLE_MS,
      create: async (content) =>
        (await this.api.call<{ id: string }>('POST', messagesOf(chatId), { content, allowed_mentions })).id,
      edit,
      complete: (id, content) => edit(id, content, delivery),
      send: (text) => this.sendMessage(chatId, text),
      log: this.log,
    })
  }

  override async sendFile(chatId: string, { filename, data, media_type }: FileAttachment): Promise<void> {
    const form = new FormData()
    form.set('files[0]', new Blob([Buffer.from(data, 'base64')], { type: media_type }), filename)
    await this.api.call('POST', messagesOf(chatId), form, { timeoutMs: 5 * 60_000, ...delivery })
  }

  override async sendTypingIndicator(chatId: string): Promise<void> {
    await this.api.call('POST', `/channels/${bareIdOf(chatId)}/typing`)
  }
}

/** What an agent writes calls nobody: a stranger may have asked for "@everyone". */
const allowed_mentions = { parse: [] }

const bareIdOf = (chatId: string): string => chatId.slice(chatId.indexOf(':') + 1)
const messagesOf = (chatId: string): string => `/channels/${bareIdOf(chatId)}/messages`

const describeSender = (
  { guild_id, channel_id }: Pick<DiscordMessage, 'guild_id' | 'channel_id'>,
  { id, global_name, username }: DiscordUser,
) => ({
  chatId: `${guild_id ? 'channel' : 'dm'}:${channel_id}`,
  userId: id,
  userName: global_name || (username ?? ''),
})
