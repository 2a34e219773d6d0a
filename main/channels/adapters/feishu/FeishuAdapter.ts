import { createDecipheriv, createHash } from 'node:crypto'

import { delay } from '@shared/utils/delay'
import { getErrorMessage } from '@shared/utils/errorMessage'
import { isRecord } from '@shared/utils/isRecord'
import { parseJSON } from '@shared/utils/parseJson'

import { ChannelAdapter, type ChannelMedia, type FileAttachment, type MessageId } from '../../ChannelAdapter'
import { downloadMedia } from '../../content/downloads'
import { type HeldSocket, holdSocket } from '../../holdSocket'
import { RefusedError } from '../../keepConnected'
import { GrowingReply } from '../../replies/GrowingReply'
import type { Reply } from '../../replies/Reply'
import { splitMessage } from '../../replies/splitMessage'
import { timing } from '../../timing'
import { FeishuApi } from './feishuApi'
import { createCard } from './feishuCard'
import { type FeishuFrame, feishuFrames, FRAME_METHOD } from './feishuFrames'
import { registrationBegin, RegistrationError, registrationPoll } from './feishuRegistration'
import { readPost } from './feishuPost'
import { Fragments } from './Fragments'
import { REACTION_DONE, REACTION_ERROR, StatusReactions } from './StatusReactions'

const FEISHU_MAX_LENGTH = 4000
const CARDKIT_THROTTLE_MS = 200

interface FeishuEvent {
  header?: { event_type?: string; token?: string }
  event?: {
    sender?: { sender_id?: { open_id?: string; user_id?: string } }
    message?: { message_id?: string; chat_id?: string; message_type?: string; content?: string }
  }
}

interface FeishuMessage {
  chatId: string
  userId: string
  userName: string
  messageId: string
  text: string
}

/** A bot on Feishu or Lark. Without the keys of an app it has the person make one, by a code that they scan. */
export class FeishuAdapter extends ChannelAdapter<'feishu'> {
  private readonly api = new FeishuApi(this.config.domain, this.config.app_id, this.config.app_secret)
  private readonly reactions = new StatusReactions(this.api, this.log)

  protected async hold(signal: AbortSignal, connected: () => void): Promise<void> {
    const { app_id, app_secret } = this.config
    if (!app_id || !app_secret) return this.register(signal)
    await this.api.headers({ signal }) // Tells best what is wrong with the keys.
    const { url, pingIntervalMs } = await this.api.findSocket(signal)
    const service = Number(new URL(url).searchParams.get('service_id'))
    const fragments = new Fragments()
    let isHeard = true
    let timer: NodeJS.Timeout | undefined
    const ping = (socket: HeldSocket) => {
      if (!isHeard) return socket.close()
      isHeard = false
      const { control: method } = FRAME_METHOD
      socket.send({ seqId: 0n, logId: 0n, service, method, headers: { type: 'ping' } } satisfies FeishuFrame)
    }
    const onMessage = (frame: FeishuFrame, socket: HeldSocket) => {
      isHeard = true
      const { method, headers, payload } = frame
      if (method !== FRAME_METHOD.data || headers['type'] !== 'event' || !payload) return
      const whole = fragments.add(headers, payload)
      if (!whole) return
      this.handleEvent(whole)
      // Without thanks it comes again.
      const thanks = Buffer.from(JSON.stringify({ code: 200 }))
      socket.send({ ...frame, headers: { ...headers, biz_rt: '0' }, payload: thanks } satisfies FeishuFrame)
    }
    try {
      const { code, reason } = await holdSocket(url, signal, onMessage, {
        language: feishuFrames,
        onOpen: (socket) => {
          ping(socket)
          timer = setInterval(ping, pingIntervalMs, socket)
          this.log.info('Feishu bot started (WebSocket)')
          connected()
        },
      })
      throw new Error(`WebSocket closed (code=${code}, reason=${reason})`)
    } finally {
      clearInterval(timer)
    }
  }

  /** With the new keys the channel is connected anew, by another adapter. */
  private async register(signal: AbortSignal): Promise<void> {
    const { domain } = this.config
    this.log.info(`Starting Feishu app registration flow (${domain})`)
    this.emit('qr', { status: 'pending' })
    const { verificationUri: url, ...registration } = await registrationBegin(domain, {
      signal,
      log: this.log,
    })
    this.emit('qr', { status: 'pending', url })
    try {
      const { appId, appSecret, domain: home } = await registrationPoll(domain, registration, signal)
      this.log.info('Feishu app registration completed')
      this.emit('qr', { status: 'confirmed' })
      this.emit('credentials', { app_id: appId, app_secret: appSecret, domain: home })
    } catch (error) {
      if (signal.aborted || !(error instanceof RegistrationError)) throw error
      this.emit('qr', { status: error.status })
      // Codes that nobody asked for would be of no use.
      throw new RefusedError(getErrorMessage(error))
    }
    await new Promise((resolve) => signal.addEventListener('abort', resolve, { once: true }))
  }

  // ---- what comes in --------------------------------------------------------------------------------------

  private handleEvent(payload: Buffer): void {
    const { header, event } = this.decrypt(parseJSON(payload.toString('utf8')))
    if (header?.event_type !== 'im.message.receive_v1' || !event?.message) return
    const { verification_token } = this.config
    if (verification_token && header.token && header.token !== verification_token) {
      return this.log.warn('Ignored an event: its verification token is not the one in the settings')
    }
    const { chat_id = '', message_id = '', message_type, content = '' } = event.message
    const chatId = chat_id.trim()
    if (!chatId) return
    const { open_id, user_id = '' } = event.sender?.sender_id ?? {}
    const written = { chatId, userId: open_id || user_id, userName: '', messageId: message_id }
    const said = parseJSON(content)
    if (!isRecord(said)) return
    const { text = '', image_key, file_key, file_name = 'file' } = said as Record<string, string | undefined>
    const post = message_type === 'post' ? readPost(said) : undefined
    if (message_type === 'text' || post) {
      const clean = (post?.text ?? text).replace(/@_user_\d+/g, '').trim()
      const keys = post?.imageKeys ?? []
      if (keys.length > 0) this.receiveImages({ ...written, text: clean }, keys)
      else if (clean) void this.receive({ ...written, text: clean })
    } else if (message_type === 'image' && image_key) {
      this.receiveImages({ ...written, text: '' }, [image_key])
    } else if (message_type === 'file' && file_key) {
      void this.receive({ ...written, text: `[File: ${file_name}]` }, () =>
        this.download(message_id, file_key, 'file', file_name),
      )
    } else if (this.admits(chatId)) {
      this.log.info(`Ignored a message of the type "${message_type}", which can not be read`)
    }
  }

  private receiveImages(written: FeishuMessage, keys: readonly string[]): void {
    void this.receive(written, async () => {
      const media = await Promise.all(keys.map((key) => this.download(written.messageId, key, 'image')))
      return {
        images: media.flatMap(({ images = [] }) => images),
        files: media.flatMap(({ files = [] }) => files),
        notes: media.flatMap(({ notes = [] }) => notes.map(() => '[Image — download failed]')),
      }
    })
  }

  protected override acknowledge(chatId: string, messageId: MessageId | undefined): void {
    if (messageId) void this.reactions.begin(chatId, String(messageId))
  }

  private decrypt(event: unknown): FeishuEvent {
    if (!isRecord(event) || typeof event['encrypt'] !== 'string') return (event ?? {}) as FeishuEvent
    const key = createHash('sha256').update(this.config.encrypt_key).digest()
    const sealed = Buffer.from(event['encrypt'], 'base64')
    try {
      const decipher = createDecipheriv('aes-256-cbc', key, sealed.subarray(0, 16))
      const text = Buffer.concat([decipher.update(sealed.subarray(16)), decipher.final()]).toString('utf8')
      return JSON.parse(text) as FeishuEvent
    } catch (error) {
      this.log.warn('An event could not be read. Check the encrypt key in the settings', { error })
      return {}
    }
  }

  private async download(
    messageId: string,
    key: string,
    type: 'image' | 'file',
    filename: string = type,
  ): Promise<ChannelMedia> {
    const { url: host } = this.api
    const url = `${host}/open-apis/im/v1/messages/${messageId}/resources/${key}?type=${type}`
    return downloadMedia([{ url, host, filename, headers: await this.api.headers() }], this.log)
  }

  // ---- what goes out --------------------------------------------------------------------------------------

  async sendMessage(chatId: string, text: string): Promise<void> {
    void this.reactions.end(chatId, REACTION_DONE)
    for (const [index, piece] of splitMessage(text, FEISHU_MAX_LENGTH).entries()) {
      if (index > 0) await delay(timing.betweenPiecesMs)
      await this.post(chatId, 'post', { zh_cn: { content: [[{ tag: 'md', text: piece }]] } })
    }
  }

  override async sendFile(chatId: string, { filename, data, media_type }: FileAttachment): Promise<void> {
    const isImage = media_type.startsWith('image/')
    const [kind, limit] = isImage ? (['image', '~10MB'] as const) : (['file', '~30MB'] as const)
    const form = new FormData()
    const content = new Blob([Buffer.from(data, 'base64')], { type: media_type })
    if (isImage) form.set('image_type', 'message')
    else {
      form.set('file_type', 'stream')
      form.set('file_name', filename)
    }
    form.set(kind, content, filename)
    const { [`${kind}_key`]: key } = await this.api.call(`/im/v1/${kind}s`, {
      label: `Upload ${kind}`,
      body: form,
    })
    if (!key) {
      throw new Error(
        `Feishu rejected the ${kind} upload for "${filename}" (no ${kind}_key) — likely over Feishu's ${kind} size limit (${limit}) or the bot lacks ${kind}-send capability`,
      )
    }
    await this.post(chatId, kind, { [`${kind}_key`]: key })
  }

  private async post(receive_id: string, msg_type: string, content: Record<string, unknown>): Promise<void> {
    await this.api.call('/im/v1/messages?receive_id_type=chat_id', {
      label: `Send Feishu ${msg_type === 'post' ? 'message' : msg_type}`,
      body: { receive_id, msg_type, content: JSON.stringify(content), uuid: crypto.randomUUID() },
    })
  }

  /** It grows in a card. */
  override openReply(chatId: string): Reply {
    const card = createCard(this.api, (content) => this.post(chatId, 'interactive', content))
    const reply = new GrowingReply({
      ...card,
      maxLength: FEISHU_MAX_LENGTH,
      everyMs: CARDKIT_THROTTLE_MS,
      send: (text) => this.sendMessage(chatId, text),
      log: this.log,
    })
    return {
      update: (read) => reply.update(read),
      finish: (text) => {
        void this.reactions.end(chatId, REACTION_DONE)
        return reply.finish(text)
      },
      fail: (reason) => {
        void this.reactions.end(chatId, REACTION_ERROR)
        return reply.fail(reason)
      },
      drop: () => {
        void this.reactions.clear(chatId)
        reply.drop()
      },
    }
  }

  override sendTypingIndicator = (chatId: string): Promise<void> => this.reactions.begin(chatId)
}
