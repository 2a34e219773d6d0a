import { randomBytes } from 'node:crypto'

import { delay } from '@shared/utils/delay'

import { t } from '../../../core/i18n'
import { ChannelAdapter, type FileAttachment, type MessageId } from '../../ChannelAdapter'
import { listSlashCommands } from '../../chatSessions'
import { downloadMedia } from '../../content/downloads'
import { MissingKeyError } from '../../keepConnected'
import { toSimpleMarkdown } from '../../content/writeMarkdown'
import { DELIVERY_PATIENCE_MS } from '../../platformFetch'
import { hostOf } from '../../platformHosts'
import { GrowingReply } from '../../replies/GrowingReply'
import type { Reply } from '../../replies/Reply'
import { splitToFit } from '../../replies/splitMessage'
import { timing } from '../../timing'
import { DiscordApi, type DiscordInteraction, type DiscordMessage, type DiscordUser } from './discordApi'
import { DiscordGateway } from './discordGateway'

const DISCORD_MAX_LENGTH = 2000
const DISCORD_STREAM_THROTTLE_MS = 1200

const INTERACTION_TYPE_APPLICATION_COMMAND = 2
const INTERACTION_CALLBACK_CHANNEL_MESSAGE = 4
const INTERACTION_CALLBACK_DEFERRED_CHANNEL_MESSAGE = 5
/** Seen by nobody but who has asked. */
const DISCORD_FLAG_EPHEMERAL = 64

const delivery = { patienceMs: DELIVERY_PATIENCE_MS, isRepeatable: true }

/** One bot among the people of servers and in direct messages. */
export class DiscordAdapter extends ChannelAdapter<'discord'> {
  private readonly api = new DiscordApi(this.config.bot_token)
  private readonly gateway = new DiscordGateway(this.config.bot_token, this.api, this.host, this.log)
  protected override readonly allowListKind = 'channels'

  /** Discord's own menu copies the bare number of a channel. */
  override admits(chatId: string): boolean {
    return this.notifyChatIds.some((allowed) => allowed === chatId || allowed === bareIdOf(chatId))
  }

  protected async hold(signal: AbortSignal, connected: () => void): Promise<void> {
    if (!this.config.bot_token) throw new MissingKeyError('Discord bot token is required')
    await this.gateway.hold(signal, (name, data) => this.hear(name, data, connected))
  }

  // ---- what comes in --------------------------------------------------------------------------------------

  private hear(event: string, data: unknown, connected: () => void): void {
    switch (event) {
      case 'READY': {
        const { application, user } = data as { application: { id: string }; user: DiscordUser }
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
        await answer(INTERACTION_CALLBACK_CHANNEL_MESSAGE, t('channels.not_allowed'))
        return
      }
      // At once: what is written next must not overtake it, however slowly Discord takes the answer.
      void this.receive({ ...sender, text: `/${data.name}`, messageId: id })
      await answer(INTERACTION_CALLBACK_DEFERRED_CHANNEL_MESSAGE)
      await this.api.call('DELETE', `/webhooks/${application_id}/${token}/messages/@original`)
    } catch (error) {
      this.log.warn('Failed to answer a command', { error })
    }
  }

  private async registerSlashCommands(applicationId: string): Promise<void> {
    try {
      await this.api.call('PUT', `/applications/${applicationId}/commands`, listSlashCommands())
    } catch (error) {
      this.log.warn('Failed to register slash commands', { error })
    }
  }

  // ---- what goes out --------------------------------------------------------------------------------------

  async sendMessage(chatId: string, text: string): Promise<void> {
    for (const [index, piece] of splitToFit(text, DISCORD_MAX_LENGTH, toSimpleMarkdown).entries()) {
      if (index > 0) await delay(timing.betweenPiecesMs)
      await this.post(chatId, toSimpleMarkdown(piece))
    }
  }

  private async post(chatId: string, content: string): Promise<MessageId> {
    const body = { content, allowed_mentions, ...newNonce() }
    return (await this.api.call<{ id: string }>('POST', messagesOf(chatId), body, delivery)).id
  }

  override openReply(chatId: string): Reply {
    const edit = (id: MessageId, content: string, patience = {}) =>
      this.api.call<void>('PATCH', `${messagesOf(chatId)}/${id}`, { content, allowed_mentions }, patience)
    return new GrowingReply({
      maxLength: DISCORD_MAX_LENGTH,
      everyMs: DISCORD_STREAM_THROTTLE_MS,
      format: toSimpleMarkdown,
      create: (content) => this.post(chatId, content),
      edit,
      complete: (id, content) => edit(id, content, delivery),
      send: (text) => this.sendMessage(chatId, text),
      log: this.log,
    })
  }

  override async sendFile(chatId: string, { filename, data, media_type }: FileAttachment): Promise<void> {
    const form = new FormData()
    form.set('payload_json', JSON.stringify(newNonce()))
    form.set('files[0]', new Blob([Buffer.from(data, 'base64')], { type: media_type }), filename)
    await this.api.call('POST', messagesOf(chatId), form, { timeoutMs: 5 * 60_000, ...delivery })
  }

  override async sendTypingIndicator(chatId: string): Promise<void> {
    await this.api.call('POST', `/channels/${bareIdOf(chatId)}/typing`)
  }
}

/** What an agent writes calls nobody: a stranger may have asked for "@everyone". */
const allowed_mentions = { parse: [] }

/** By it Discord knows a message that it has taken already, for some minutes. */
const newNonce = () => ({ nonce: randomBytes(12).toString('hex'), enforce_nonce: true })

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
