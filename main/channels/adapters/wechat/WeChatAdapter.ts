import { delay } from '@shared/utils/delay'

import { raceWithAbort } from '@shared/utils/raceWithAbort'
import { ChannelAdapter, type ChannelEvents, channelFolder, type FileAttachment } from '../../ChannelAdapter'
import { downloadMedia } from '../../content/downloads'
import { createMarkdownWriter } from '../../content/writeMarkdown'
import { DELIVERY_PATIENCE_MS } from '../../platformFetch'
import { splitToFit } from '../../replies/splitMessage'
import { timing } from '../../timing'
import { WeixinAccount } from './WeixinAccount'
import { isSessionExpired, WeixinApi } from './weixinApi'
import { findMedia } from './weixinMedia'
import { extractText, MessageItemType, MessageSchema, MessageType } from './weixinRecords'
import { signInByCode } from './weixinSignIn'

const WECHAT_MAX_LENGTH = 2000

/** WeChat shows a text letter by letter, and makes links of addresses. */
const toPlainText = createMarkdownWriter({
  isPlain: true,
  escapeText: (text) => text,
  escapeCode: (code) => code,
  link: (text, url) =>
    [url, url.replace(/^(?:https?:\/\/|mailto:)/, '')].includes(text) ? text : `${text} (${url})`,
  escapeUrl: (url) => url,
  quote: '> ',
  hasLanguages: false,
})

/** A WeChat account that talks for the agent. Each person is a chat of their own. */
export class WeChatAdapter extends ChannelAdapter<'wechat'> {
  protected override readonly allowListKind = 'people'
  private readonly account = new WeixinAccount(channelFolder(this.channelId), this.log)
  private api = new WeixinApi()
  private number: string | undefined

  protected async hold(signal: AbortSignal, connected: () => void): Promise<void> {
    await this.account.open()
    if (!this.account.login) {
      const takeNumber = () => {
        const { number } = this
        this.number = undefined
        return number
      }
      const show = (event: ChannelEvents['qr']) => this.emit('qr', event)
      const login = await signInByCode(signal, { show, log: this.log, takeNumber })
      await this.account.signIn(login)
    }
    this.api = new WeixinApi(this.account.login)
    let isAccepted = false
    const accept = () => {
      if (!isAccepted) connected()
      isAccepted = true
    }
    // Without news the first answer takes long; a refusal comes at once.
    const timer = setTimeout(accept, timing.acceptedMs)
    try {
      while (!signal.aborted) {
        await raceWithAbort(this.host.untilListening(), signal)
        const askedAt = Date.now()
        const { msgs, get_updates_buf } = await this.api.getUpdates(this.account.position, signal)
        accept()
        for (const message of msgs) this.read(message)
        await this.account.moveOn(get_updates_buf)
        // The service may not hold the question open.
        if (msgs.length === 0 && Date.now() - askedAt < timing.busyMs) await delay(timing.busyMs, signal)
      }
    } catch (error) {
      if (!isSessionExpired(error)) throw error
      await this.account.signOut()
      throw new Error('WeChat has ended the session. Somebody has to scan a code again', { cause: error })
    } finally {
      clearTimeout(timer)
    }
  }

  override answerSignIn = (number: string): void => void (this.number = number)

  private read(given: unknown): void {
    const { data, error } = MessageSchema.safeParse(given)
    if (!data) return this.log.warn('Ignored a message of an unknown form', { error })
    const { message_id, client_id, from_user_id, to_user_id, message_type, context_token, item_list } = data
    const isOfPerson = message_type === MessageType.USER
    this.account.rememberContext(isOfPerson ? from_user_id : to_user_id, context_token)
    if (!isOfPerson) return
    const text = extractText(item_list)
    const media = findMedia(item_list)
    if (!text && media.length === 0) return
    void this.receive(
      {
        chatId: from_user_id,
        userId: from_user_id,
        userName: '',
        text,
        // Numbers so large lose their last digits on the way.
        messageId: `${message_id} ${client_id}`,
      },
      media.length > 0 ? () => downloadMedia(media, this.log) : undefined,
    )
  }

  async sendMessage(userId: string, text: string): Promise<void> {
    for (const [index, piece] of splitToFit(text, WECHAT_MAX_LENGTH, toPlainText).entries()) {
      if (index > 0) await delay(timing.betweenPiecesMs)
      await this.send(userId, { type: MessageItemType.TEXT, text_item: { text: toPlainText(piece) } })
    }
    void this.showTyping(userId, false).catch(() => {}) // It ends by itself.
  }

  override async sendFile(userId: string, file: FileAttachment): Promise<void> {
    if (!file.media_type.startsWith('image/')) return super.sendFile(userId, file)
    const api = await this.openApi()
    await this.send(userId, await api.uploadImage(userId, Buffer.from(file.data, 'base64')))
  }

  private async send(userId: string, item: Record<string, unknown>): Promise<void> {
    const api = await this.openApi()
    const context = this.account.contextOf(userId)
    if (!context) this.log.warn('This person has not written yet, and WeChat may refuse to deliver to them')
    await api.send(userId, context, item, DELIVERY_PATIENCE_MS)
  }

  /** Also when there is no connection yet. */
  private async openApi(): Promise<WeixinApi> {
    await this.account.open()
    const { login } = this.account
    if (!login) throw new Error('Nobody is signed in to WeChat')
    return new WeixinApi(login)
  }

  override sendTypingIndicator = (userId: string): Promise<void> => this.showTyping(userId, true)

  private async showTyping(userId: string, isTyping: boolean): Promise<void> {
    const context = this.account.contextOf(userId)
    if (context) await this.api.showTyping(userId, context, isTyping)
  }
}
