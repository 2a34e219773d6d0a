import { delay } from '@shared/utils/delay'

import { t } from '../../../core/i18n'
import { ChannelAdapter, type MessageId, type SendOptions } from '../../ChannelAdapter'
import { downloadMedia } from '../../content/downloads'
import { toStandardMarkdown } from '../../content/writeMarkdown'
import { type HeldSocket, holdSocket } from '../../holdSocket'
import { MissingKeyError } from '../../keepConnected'
import { DELIVERY_PATIENCE_MS } from '../../platformFetch'
import { splitMessage } from '../../replies/splitMessage'
import { timing } from '../../timing'
import { PassiveReplies } from './passiveReplies'
import { QQApi, QQError } from './qqApi'
import { describeMessage, leaveOutAddresses, parseContent, type QQMessage } from './qqMessages'

const QQ_MAX_LENGTH = 2000
/** After so many connections that broke soon after they were taken up again, the session is at fault. */
const MAX_RAPID_DISCONNECTS = 3

const OP = {
  dispatch: 0,
  heartbeat: 1,
  identify: 2,
  resume: 6,
  reconnect: 7,
  invalidSession: 9,
  hello: 10,
  heartbeatAck: 11,
} as const
/** Messages in guild channels, in direct messages of guilds, in groups and of single people. */
const INTENTS = (1 << 30) | (1 << 12) | (1 << 25)

const TOKEN_INVALID = 4004
/** The connection is over, its session isn't. */
const EXPIRED = 4009
/** An answer with this number has been taken. */
const DUPLICATE = 40054005
/** The message holds a web address; the second is that of guilds. */
const ADDRESS_REFUSALS: ReadonlySet<unknown> = new Set([40054010, 304003])
const KEEPS_SESSION: ReadonlySet<number> = new Set([4008, EXPIRED])

interface Frame {
  op: number
  d?: unknown
  s?: number
  t?: string
}

const ENDPOINTS: Record<string, (id: string) => string> = {
  c2c: (id) => `/v2/users/${id}/messages`,
  group: (id) => `/v2/groups/${id}/messages`,
  channel: (id) => `/channels/${id}/messages`,
  dm: (id) => `/dms/${id}/messages`,
}

/** Hears of messages through the gateway of the bot platform, and answers them while QQ takes the answers. */
export class QQAdapter extends ChannelAdapter<'qq'> {
  private readonly api = new QQApi(this.config.app_id, this.config.client_secret)
  private readonly passiveReplies = new PassiveReplies((text) => this.log.warn(text))
  private rapidDisconnects = 0

  protected async hold(signal: AbortSignal, connected: () => void): Promise<void> {
    if (!this.config.app_id || !this.config.client_secret) {
      throw new MissingKeyError('QQ app ID and client secret are required')
    }
    const token = `QQBot ${await this.api.getAccessToken({ signal })}`
    const { url } = await this.api.call('/gateway', { signal })
    this.log.info('Connecting to QQ gateway')
    let heartbeat: NodeJS.Timeout | undefined
    let connectedAt: number | undefined
    let isHeard = true
    const beat = (socket: HeldSocket) => {
      if (!isHeard) return socket.close(EXPIRED)
      isHeard = false
      socket.send({ op: OP.heartbeat, d: this.host.session?.lastSeq ?? null })
    }
    try {
      const onFrame = ({ op, d, s, t }: Frame, socket: HeldSocket): void => {
        if (s && this.host.session) this.host.session.lastSeq = s
        switch (op) {
          case OP.hello: {
            const { heartbeat_interval } = d as { heartbeat_interval: number }
            heartbeat = setInterval(beat, heartbeat_interval, socket)
            return socket.send(this.greet(token))
          }
          case OP.heartbeatAck:
            isHeard = true
            return
          case OP.reconnect:
            this.log.info('QQ gateway requested reconnect')
            return socket.close(EXPIRED)
          case OP.invalidSession:
            this.log.warn('QQ invalid session')
            this.host.session = undefined
            return socket.close()
          case OP.dispatch:
            if (t === 'READY' || t === 'RESUMED') {
              connectedAt = Date.now()
              this.tellOfStart(t, d, s)
              return connected()
            }
            return this.read(t, d as QQMessage)
        }
      }
      const { code, reason } = await holdSocket(String(url), signal, onFrame, { leavingCode: EXPIRED })
      if (signal.aborted) return
      if (code === TOKEN_INVALID) this.api.forgetToken()
      if (code >= 4000 && !KEEPS_SESSION.has(code)) this.host.session = undefined
      throw new Error(`WebSocket closed (code=${code}, reason=${reason})`)
    } finally {
      clearInterval(heartbeat)
      if (!signal.aborted) this.countRapidDisconnect(connectedAt)
    }
  }

  private greet(token: string): Frame {
    const { session } = this.host
    return session
      ? { op: OP.resume, d: { token, session_id: session.id, seq: session.lastSeq } }
      : { op: OP.identify, d: { token, intents: INTENTS, shard: [0, 1], properties: {} } }
  }

  private tellOfStart(event: 'READY' | 'RESUMED', data: unknown, lastSeq = 0): void {
    if (event === 'RESUMED') return this.log.info('QQ session resumed')
    const { session_id: id, user } = data as { session_id: string; user?: { username?: string } }
    this.host.session = { id, lastSeq }
    this.log.info(`QQ bot ready (user: ${user?.username ?? ''})`)
  }

  private countRapidDisconnect(connectedAt: number | undefined): void {
    const isRapid = connectedAt !== undefined && Date.now() - connectedAt < timing.stableAfterMs
    this.rapidDisconnects = isRapid ? this.rapidDisconnects + 1 : 0
    if (this.rapidDisconnects < MAX_RAPID_DISCONNECTS || !this.host.session) return
    this.log.warn('Too many rapid disconnects after resume, invalidating session')
    this.host.session = undefined
    this.rapidDisconnects = 0
  }

  private read(event: string | undefined, message: QQMessage): void {
    const written = describeMessage(event, message)
    if (!written) return
    const { id, content = '', attachments = [] } = message
    const text = parseContent(content)
    if (!text && attachments.length === 0) return
    this.passiveReplies.add(written.chatId, id)
    const load = async () => {
      const headers = await this.api.headers()
      const sources = attachments.map(({ url = '', filename, size }) => ({
        url: url.startsWith('http') ? url : `https://${url}`,
        filename,
        size,
        headers,
        isMaybePublic: true,
      }))
      return downloadMedia(sources, this.log)
    }
    void this.receive({ ...written, text, messageId: id }, attachments.length > 0 ? load : undefined)
  }

  async sendMessage(chatId: string, text: string, { replyToMessageId }: SendOptions = {}): Promise<void> {
    for (const [index, piece] of splitMessage(text, QQ_MAX_LENGTH).entries()) {
      if (index > 0) await delay(timing.betweenPiecesMs)
      await this.sendPiece(chatId, piece, replyToMessageId)
    }
  }

  private async sendPiece(chatId: string, content: string, replyTo?: MessageId): Promise<void> {
    const [kind = '', id = ''] = chatId.split(/:(.*)/s)
    const endpoint = ENDPOINTS[kind]?.(encodeURIComponent(id))
    if (!endpoint) throw new Error(`Unknown chat type: ${kind}`)
    const { msg_id, msg_seq } = this.findPlace(chatId, replyTo)
    const hasSequence = kind === 'c2c' || kind === 'group'
    const send: Send = (body) =>
      this.api.call(endpoint, {
        method: 'POST',
        body: { ...body, ...(msg_id && { msg_id, ...(hasSequence && { msg_seq }) }) },
        patienceMs: DELIVERY_PATIENCE_MS,
        isRepeatable: hasSequence && msg_seq !== undefined,
      })
    const notice = t('channels.no_addresses')
    const others = leaveOutAddresses(content).map((text) => `${text}\n\n${notice}`)
    for (let text: string | undefined = content; text !== undefined; text = others.shift()) {
      try {
        return await this.sendText(text, send)
      } catch (error) {
        if (!isAddressRefusal(error) || others.length === 0) throw error
        this.log.warn('QQ takes no web addresses, so they are left out')
      }
    }
  }

  /** QQ takes almost nothing from a bot that is no answer to a message. */
  private findPlace(chatId: string, replyTo?: MessageId): { msg_id?: string; msg_seq?: number } {
    const msg_seq = typeof replyTo === 'string' ? this.passiveReplies.take(chatId, replyTo) : undefined
    if (msg_seq !== undefined) return { msg_id: String(replyTo), msg_seq }
    return this.passiveReplies.takeSpare(chatId) ?? {}
  }

  private async sendText(content: string, send: Send): Promise<void> {
    try {
      await send({
        markdown: { content: toStandardMarkdown(content) },
        msg_type: 2,
      })
    } catch (error) {
      if (error instanceof QQError && error.code === DUPLICATE) return
      // Not every bot may write Markdown. What was refused has not arrived.
      if (!(error instanceof QQError) || error.status >= 500 || isAddressRefusal(error)) throw error
      this.log.warn('Markdown send failed, falling back to plain text', { error })
      await send({ content, msg_type: 0 })
    }
  }
}

type Send = (body: Record<string, unknown>) => Promise<unknown>

const isAddressRefusal = (error: unknown): boolean =>
  error instanceof QQError && ADDRESS_REFUSALS.has(error.code)
