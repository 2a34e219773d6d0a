import { delay } from '@shared/utils/delay'

import { raceWithAbort } from '@shared/utils/raceWithAbort'
import { ChannelAdapter, type FileAttachment, type MessageId, type SendOptions } from '../../ChannelAdapter'
import { downloadMedia, type MediaSource } from '../../content/downloads'
import { MissingKeyError } from '../../keepConnected'
import { DELIVERY_PATIENCE_MS } from '../../platformFetch'
import { hostOf } from '../../platformHosts'
import { GrowingReply } from '../../replies/GrowingReply'
import type { Reply } from '../../replies/Reply'
import { Threads } from '../../replies/Threads'
import { timing } from '../../timing'
import { splitMessage } from '../../replies/splitMessage'
import {
  TelegramApi,
  TelegramError,
  type TelegramFile,
  type TelegramMessage,
  type TelegramUpdate,
} from './telegramApi'
import { toMarkdownV2 } from './telegramMarkdown'

const TELEGRAM_MAX_LENGTH = 4096
/** The signs that Telegram's Markdown needs make a text longer. */
const TELEGRAM_MARKDOWN_CHUNK_BUDGET = 3200
/** So long does Telegram hold a question for news open. */
const POLL_SECONDS = 30
const DRAFT_EVERY_MS = 1000

/** The topic that every chat with topics has. Telegram wants it left out. */
const GENERAL = 1

const delivery = { patienceMs: DELIVERY_PATIENCE_MS }

/** Asks Telegram for news; the computer need not be reachable from outside. */
export class TelegramAdapter extends ChannelAdapter<'telegram'> {
  private readonly api = new TelegramApi(this.config.bot_token)
  /** What comes before it was received. */
  private nextUpdate = 0
  private draftCount = 0
  private username = ''
  private readonly topics = new Threads<number>()
  /** By chat. What goes out in the middle of an answer belongs to the topic of the question. */
  private readonly lastMessages = new Map<string, MessageId>()

  protected async hold(signal: AbortSignal, connected: () => void): Promise<void> {
    if (!this.config.bot_token) throw new MissingKeyError('Telegram bot token is required')
    const { username } = await this.api.call<{ username: string }>('getMe', {}, { signal })
    this.username = username
    this.log.info(`Connected as @${username}`)
    connected()
    while (!signal.aborted) {
      // Each question confirms what came before it.
      await raceWithAbort(this.host.untilListening(), signal)
      const question = { offset: this.nextUpdate, timeout: POLL_SECONDS, allowed_updates: ['message'] }
      const updates = await this.askForNews(question, signal)
      for (const { update_id, message } of updates) {
        this.nextUpdate = update_id + 1
        if (message) void this.read(message)
      }
    }
  }

  /** For a while Telegram holds a question that this bot has given up, and refuses others beside it. */
  private async askForNews(
    question: Record<string, unknown>,
    signal: AbortSignal,
  ): Promise<TelegramUpdate[]> {
    const timeoutMs = (POLL_SECONDS + 15) * 1000
    for (const giveUpAt = Date.now() + timeoutMs; ; await delay(timing.reconnectMs[0]!, signal)) {
      try {
        return await this.api.call<TelegramUpdate[]>('getUpdates', question, { signal, timeoutMs })
      } catch (error) {
        const isHeld = error instanceof TelegramError && error.status === 409
        if (!isHeld || Date.now() > giveUpAt) throw error
      }
    }
  }

  private read(message: TelegramMessage): Promise<void> {
    const { chat, from, message_id, text, caption, photo } = message
    const { document, audio, video, voice, message_thread_id: topic, is_topic_message: hasTopic } = message
    const { first_name, last_name, username } = from ?? {}
    const attached = [photo?.at(-1), document, audio, video, voice].filter((file) => file !== undefined)
    if (text === undefined && attached.length === 0) return Promise.resolve() // Somebody has joined, for instance.
    // A group may have several bots.
    const [, addressee = this.username] = /^\/\w+@(\w+)/.exec(text ?? '') ?? []
    if (addressee.toLowerCase() !== this.username.toLowerCase()) return Promise.resolve()
    const chatId = String(chat.id)
    if (hasTopic && topic && topic !== GENERAL) this.topics.remember(chatId, message_id, topic)
    return this.receive(
      {
        chatId,
        userId: String(from?.id ?? ''),
        userName: [first_name, last_name].filter(Boolean).join(' ') || (username ?? ''),
        text: text ?? caption ?? '',
        messageId: message_id,
      },
      attached.length > 0
        ? async () => downloadMedia(await Promise.all(attached.map(this.locate)), this.log)
        : undefined,
    )
  }

  private readonly locate = async ({ file_id, file_name, file_size }: TelegramFile): Promise<MediaSource> => {
    const { file_path = '' } = await this.api.call<{ file_path?: string }>('getFile', { file_id })
    const url = this.api.fileUrl(file_path)
    return { url, filename: file_name, size: file_size, host: hostOf('TELEGRAM_API_URL') }
  }

  protected override acknowledge(chatId: string, messageId: MessageId | undefined): void {
    if (messageId !== undefined) this.lastMessages.set(chatId, messageId)
  }

  /** How Telegram wants to hear where something goes. */
  private placeOf(chat_id: string, answered: MessageId | undefined = this.lastMessages.get(chat_id)) {
    const message_thread_id = this.topics.find(chat_id, answered)
    return { chat_id, ...(message_thread_id && { message_thread_id }) }
  }

  async sendMessage(chatId: string, text: string, { replyToMessageId }: SendOptions = {}): Promise<void> {
    const place = this.placeOf(chatId, replyToMessageId)
    const pieces = splitMessage(text, TELEGRAM_MARKDOWN_CHUNK_BUDGET)
    for (const [index, piece] of pieces.entries()) {
      const isAnswer = index === 0 && typeof replyToMessageId === 'number'
      const reply = isAnswer && {
        reply_parameters: { message_id: replyToMessageId, allow_sending_without_reply: true },
      }
      const formatted = toMarkdownV2(piece)
      try {
        if (formatted.length > TELEGRAM_MAX_LENGTH) throw new TelegramError(400, 'the message is too long')
        const message = { ...place, text: formatted, parse_mode: 'MarkdownV2', ...reply }
        await this.api.call('sendMessage', message, delivery)
      } catch (error) {
        // A lost answer may have arrived all the same: sent again, it would stand there twice.
        if (!(error instanceof TelegramError) || error.status !== 400) throw error
        this.log.warn('MarkdownV2 send failed, falling back to plain text', { error })
        await this.api.call('sendMessage', { ...place, text: piece, ...reply }, delivery)
      }
    }
  }

  override async sendFile(chatId: string, { filename, data, media_type }: FileAttachment): Promise<void> {
    const form = new FormData()
    for (const [name, value] of Object.entries(this.placeOf(chatId))) form.set(name, String(value))
    form.set('document', new Blob([Buffer.from(data, 'base64')], { type: media_type }), filename)
    await this.api.upload('sendDocument', form)
  }

  /** In a private chat Telegram shows a draft of the answer, which the message replaces. */
  override openReply(chatId: string, options?: SendOptions): Reply {
    const isPrivate = Number(chatId) > 0
    if (!isPrivate) return super.openReply(chatId, options)
    const draft_id = (this.draftCount += 1)
    const place = this.placeOf(chatId, options?.replyToMessageId)
    const show = (text: string) =>
      this.api.call('sendMessageDraft', { ...place, chat_id: Number(chatId), draft_id, text })
    return new GrowingReply({
      maxLength: TELEGRAM_MAX_LENGTH,
      everyMs: DRAFT_EVERY_MS,
      create: async (text) => {
        await show(text)
        return draft_id
      },
      edit: async (_id, text) => {
        await show(text)
      },
      send: (text) => this.sendMessage(chatId, text, options),
      isDraft: true,
      log: this.log,
    })
  }

  override async sendTypingIndicator(chatId: string): Promise<void> {
    await this.api.call('sendChatAction', { ...this.placeOf(chatId), action: 'typing' })
  }
}
