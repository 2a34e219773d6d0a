import { delay } from '@shared/utils/delay'

import type { ChannelHost, ChannelLogger } from '../../ChannelAdapter'
import { type HeldSocket, holdSocket } from '../../holdSocket'
import { timing } from '../../timing'
import { type DiscordApi, refusedToken } from './discordApi'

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
const CLOSE_WRONG_TOKEN = 4004
/** The sequence number was wrong, or the session has lasted too long. */
const NOT_RESUMABLE: ReadonlySet<number> = new Set([4007, 4009])
const CLOSE_REASONS: Readonly<Record<number, string>> = {
  4013: 'Discord refuses what the bot wants to hear of',
  4014: 'Discord gives the bot no texts: switch on "Message Content Intent" for it in the developer portal',
}

interface Frame {
  op: number
  d: unknown
  /** Counts the events; a session is resumed after the last that was received. */
  s?: number | null
  t?: string | null
}

/** Where Discord tells what happens. After a break it goes on with what was missed. */
export class DiscordGateway {
  constructor(
    private readonly token: string,
    private readonly api: DiscordApi,
    private readonly host: Pick<ChannelHost, 'session'>,
    private readonly log: ChannelLogger,
  ) {}

  /** One connection, from its opening to its end. */
  async hold(signal: AbortSignal, onEvent: (name: string, data: unknown) => void): Promise<never> {
    const { host } = this
    const url = host.session?.url ?? (await this.findUrl(signal))
    const line = new AbortController()
    const heart = { isAnswered: true }
    let isOpen = false
    const onFrame = ({ op, d, s, t }: Frame, socket: HeldSocket): void => {
      isOpen = true
      if (typeof s === 'number' && host.session) host.session.lastSeq = s
      switch (op) {
        case OP_HELLO: {
          const { heartbeat_interval } = d as { heartbeat_interval: number }
          void this.keepBeating(socket, heart, heartbeat_interval, line.signal)
          return this.greet(socket)
        }
        case OP_HEARTBEAT:
          return this.beat(socket)
        case OP_HEARTBEAT_ACK:
          heart.isAnswered = true
          return
        case OP_RECONNECT:
          return socket.close(CLOSE_TO_RESUME)
        case OP_INVALID_SESSION:
          if (d !== true) host.session = undefined
          void this.greetAgain(socket, line.signal)
          return
        case OP_DISPATCH:
          if (t === 'READY') {
            const { session_id: id, resume_gateway_url } = d as {
              session_id: string
              resume_gateway_url: string
            }
            host.session = { id, url: resume_gateway_url, lastSeq: s ?? null }
          }
          return onEvent(t ?? '', d)
      }
    }
    try {
      const { code } = await holdSocket(`${url}?v=10&encoding=json`, signal, onFrame, {
        leavingCode: CLOSE_TO_RESUME,
      })
      if (code === CLOSE_WRONG_TOKEN) throw refusedToken()
      if (NOT_RESUMABLE.has(code)) host.session = undefined
      throw new Error(CLOSE_REASONS[code] ?? `The connection was closed with code ${code}`)
    } finally {
      line.abort()
      // Next time where everybody begins.
      if (!isOpen && !signal.aborted && host.session) host.session.url = undefined
    }
  }

  /** Whoever greets too often in a day gets a new token. */
  private async findUrl(signal: AbortSignal): Promise<string> {
    const { url, session_start_limit } = await this.api.call<{
      url: string
      session_start_limit?: { remaining: number; reset_after: number }
    }>('GET', '/gateway/bot', undefined, { signal })
    if (session_start_limit?.remaining === 0) {
      const { reset_after } = session_start_limit
      const minutes = Math.ceil(reset_after / 60_000)
      this.log.warn(`The bot has connected too often today, and waits for ${minutes} minutes`)
      await delay(reset_after, signal)
    }
    return url
  }

  private greet(socket: HeldSocket): void {
    const { token } = this
    const { session } = this.host
    if (session) {
      return socket.send({ op: OP_RESUME, d: { token, session_id: session.id, seq: session.lastSeq } })
    }
    const properties = { os: process.platform, browser: 'zentri-studio', device: 'zentri-studio' }
    socket.send({ op: OP_IDENTIFY, d: { token, intents: INTENTS, properties } })
  }

  private async greetAgain(socket: HeldSocket, line: AbortSignal): Promise<void> {
    await pause(timing.greetAgainMs * (0.2 + 0.8 * Math.random()), line)
    if (!line.aborted) this.greet(socket)
  }

  private beat(socket: HeldSocket): void {
    socket.send({ op: OP_HEARTBEAT, d: this.host.session?.lastSeq ?? null })
  }

  private async keepBeating(
    socket: HeldSocket,
    heart: { isAnswered: boolean },
    everyMs: number,
    line: AbortSignal,
  ): Promise<void> {
    // Not all bots of the world at once, after Discord has been away.
    for (let next = everyMs * Math.random(); ; next = everyMs) {
      await pause(next, line)
      if (line.aborted) return
      if (!heart.isAnswered) {
        this.log.warn('Discord heartbeat not acked, reconnecting')
        return socket.close(CLOSE_TO_RESUME)
      }
      heart.isAnswered = false
      this.beat(socket)
    }
  }
}

/** Its end is the end of the line, too. */
const pause = (milliseconds: number, line: AbortSignal): Promise<void> =>
  delay(milliseconds, line).catch(() => {})
