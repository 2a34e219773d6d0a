import { createHash, randomBytes } from 'node:crypto'

import type { z } from 'zod'

import { platformFetch } from '../../platformFetch'
import { hostOf } from '../../platformHosts'
import { BASE_INFO, buildHeaders, calls, SESSION_EXPIRED_CODES, type WeixinCall } from './weixinCalls'
import { cdnUrl, encryptMedia, storageUrl } from './weixinMedia'
import {
  ConfigSchema,
  MessageItemType,
  MessageState,
  MessageType,
  type OutgoingMessage,
  QrCodeSchema,
  QrStatusSchema,
  UpdatesSchema,
  UploadSchema,
  type WeixinLogin,
} from './weixinRecords'

/** The service holds a question for news open for almost as long. */
const TIMEOUT_MS = 40_000
const UPLOAD_TIMEOUT_MS = 15_000

export class ApiError extends Error {
  override name = 'ApiError'

  constructor(
    message: string,
    readonly status: number,
    readonly code?: number,
  ) {
    super(message)
  }
}

export const isSessionExpired = (error: unknown): boolean =>
  error instanceof ApiError && SESSION_EXPIRED_CODES.has(error.code ?? error.status)

interface Options {
  signal?: AbortSignal
  timeoutMs?: number
  patienceMs?: number
  isRepeatable?: boolean
}

/** The service through which WeChat lets bots talk to people, as one account of it. */
export class WeixinApi {
  /** Names this program: a number, written out. */
  private readonly uin = Buffer.from(String(randomBytes(4).readUInt32BE())).toString('base64')

  constructor(
    private readonly login?: WeixinLogin,
    readonly baseUrl = login?.baseUrl ?? hostOf('WECHAT_API_URL'),
  ) {}

  private async ask<Schema extends z.ZodType>(
    schema: Schema,
    { path, body }: WeixinCall,
    { timeoutMs = TIMEOUT_MS, ...options }: Options = {},
  ): Promise<z.infer<Schema>> {
    const [label = ''] = path.split('?')
    const answer = await platformFetch(this.baseUrl + path, {
      method: body ? 'POST' : 'GET',
      headers: buildHeaders(this.login?.token, this.uin),
      ...(body && { body: JSON.stringify({ ...body, base_info: BASE_INFO }) }),
      timeoutMs,
      ...options,
    })
    const { ok, status, isJSON } = answer
    if (!isJSON) throw new ApiError(`${label} returned non-JSON (HTTP ${status})`, status)
    const { ret, errcode, errmsg } = answer.body as { ret?: number; errcode?: number; errmsg?: string }
    if (!ok) throw new ApiError(errmsg || `${label} failed with HTTP ${status}`, status, errcode)
    if (ret || errcode) throw new ApiError(errmsg || `${label} failed`, status, errcode || ret)
    return schema.parse(answer.body)
  }

  fetchQrCode = (options: Options) => this.ask(QrCodeSchema, calls.fetchQrCode(), options)
  pollQrStatus = (qrcode: string, number: string | undefined, options: Options) =>
    this.ask(QrStatusSchema, calls.pollQrStatus(qrcode, number), options)

  getUpdates = (get_updates_buf: string, signal: AbortSignal) =>
    this.ask(UpdatesSchema, { path: '/ilink/bot/getupdates', body: { get_updates_buf } }, { signal })

  async showTyping(userId: string, contextToken: string, isTyping: boolean): Promise<void> {
    const { typing_ticket } = await this.ask(ConfigSchema, calls.getConfig(userId, contextToken))
    if (typing_ticket) await this.ask(ConfigSchema, calls.sendTyping(userId, typing_ticket, isTyping ? 1 : 2))
  }

  async send(
    to_user_id: string,
    context_token: string,
    item: Record<string, unknown>,
    patienceMs?: number,
  ): Promise<void> {
    const message: OutgoingMessage = {
      from_user_id: '',
      to_user_id,
      client_id: crypto.randomUUID(),
      message_type: MessageType.BOT,
      message_state: MessageState.FINISH,
      context_token,
      item_list: [item],
    }
    await this.ask(ConfigSchema, calls.sendMessage(message), { patienceMs, isRepeatable: true })
  }

  /** Encrypts it, hands it to WeChat's storage and gives back the item of a message that shows it. */
  async uploadImage(to_user_id: string, bytes: Buffer): Promise<Record<string, unknown>> {
    const key = randomBytes(16)
    const sealed = encryptMedia(bytes, key)
    const filekey = randomBytes(16).toString('hex')
    const body = {
      filekey,
      media_type: 1,
      to_user_id,
      rawsize: bytes.length,
      rawfilemd5: createHash('md5').update(bytes).digest('hex'),
      filesize: sealed.length,
      no_need_thumb: true,
      aeskey: key.toString('hex'),
    }
    const call = { path: '/ilink/bot/getuploadurl', body }
    const place = await this.ask(UploadSchema, call, { timeoutMs: UPLOAD_TIMEOUT_MS })
    const { upload_full_url, upload_param = '' } = place
    const url = upload_full_url
      ? storageUrl(upload_full_url)
      : `${cdnUrl('upload', upload_param)}&filekey=${encodeURIComponent(filekey)}`
    const { ok, status, headers } = await platformFetch(url, {
      method: 'POST',
      headers: { 'content-type': 'application/octet-stream' },
      body: sealed,
    })
    const encrypt_query_param = headers.get('x-encrypted-param')
    if (!ok || !encrypt_query_param) {
      throw new Error(`Failed to upload image to WeChat CDN (HTTP ${status})`)
    }
    // Its digits, as letters: phones don't read the bytes themselves.
    const aes_key = Buffer.from(key.toString('hex')).toString('base64')
    const media = { encrypt_query_param, aes_key, encrypt_type: 1 }
    return { type: MessageItemType.IMAGE, image_item: { media, mid_size: sealed.length } }
  }
}
