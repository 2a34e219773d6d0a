import { type WebSocket, WebSocketServer } from 'ws'

import { startPlatformServer } from './platformServer.ts'

const TOKEN = 'the-access-token-of-the-test-bot'
const SESSION = 'session-1'

interface Sent {
  path: string
  markdown?: { content: string }
  content?: string
  msg_type: number
  msg_id?: string
  msg_seq?: number
}

/**
 * Plays QQ's bot platform with its gateway, which sends again what a broken connection has missed.
 *
 *     qq.write('C2C_MESSAGE_CREATE', 'Hello', { author: { user_openid: 'ada' } })
 */
export async function startQQ() {
  const sent: Sent[] = []
  const events: { s: number; t: string; d: Record<string, unknown> }[] = []
  const files = new Map<string, Buffer>()
  let line: WebSocket | undefined
  let count = 0

  const qq = {
    appId: '102000000',
    clientSecret: 'the-client-secret',
    sent,
    /** How the gateway was greeted, the oldest first. */
    greetings: [] as string[],
    mostSockets: 0,
    /** QQ allows it bot by bot. */
    mayWriteMarkdown: true,
    /** Almost no bot may write without being asked. */
    mayPush: false,
    /** Answers to the next requests for a token. */
    tokenAnswers: [] as { status?: number; body: unknown }[],
    /** The id of the message. */
    write(t: string, content: string, more: Record<string, unknown>) {
      const id = `message-${(count += 1)}`
      events.push({ s: count + 1, t, d: { id, content, ...more } })
      line?.send(JSON.stringify({ op: 0, ...events.at(-1) }))
      return id
    },
    addFile: (name: string, content: Buffer) => void files.set(`/files/${name}`, content),
    /** Ends the connection as the platform does, or, without a code, as a network does. */
    breakLine: (code?: number) => (code ? line?.close(code) : line?.terminate()),
    say: (frame: object) => line?.send(JSON.stringify(frame)),
  }

  const server = await startPlatformServer(({ path, headers, body }) => {
    if (path === '/app/getAppAccessToken') {
      const prepared = qq.tokenAnswers.shift()
      if (prepared) return prepared
      return body['appId'] === qq.appId && body['clientSecret'] === qq.clientSecret
        ? { body: { access_token: TOKEN, expires_in: '7200' } }
        : { body: { code: 100016, message: 'invalid appid or secret' } }
    }
    const file = files.get(path)
    // The storage takes no keys of bots.
    if (file) return headers.authorization ? { status: 403, body: {} } : { body: file }
    if (headers.authorization !== `QQBot ${TOKEN}` || headers['x-union-appid'] !== qq.appId) {
      return { status: 401, body: { code: 11244, message: 'token not exist or expire' } }
    }
    if (path === '/gateway') return { body: { url: `ws://${headers.host}/websocket` } }
    if (body['markdown'] && !qq.mayWriteMarkdown) {
      return { status: 400, body: { code: 50056, message: 'native markdown is not allowed' } }
    }
    const { markdown, content = '' } = body as Partial<Sent>
    if (/[\w-]\.(?:com|org|cn|example)\b/.test(markdown?.content ?? content)) {
      const code = path.startsWith('/v2/') ? 40054010 : 304003
      return { status: 400, body: { code, message: '消息内容不允许包含url' } }
    }
    if (!body['msg_id'] && !qq.mayPush) {
      return { status: 400, body: { code: 40034102, message: '主动消息失败, 无权限' } }
    }
    const isTaken = ({ msg_id, msg_seq }: Sent) => msg_id === body['msg_id'] && msg_seq === body['msg_seq']
    if (body['msg_seq'] && sent.some(isTaken)) {
      return { status: 400, body: { code: 40054005, message: '消息被去重，请检查请求msgseq' } }
    }
    sent.push({ path, ...body } as Sent)
    return { body: { id: `answer-${sent.length}`, timestamp: 0 } }
  })

  const gateway = new WebSocketServer({ server: server.http, path: '/websocket' })
  gateway.on('connection', (socket) => {
    qq.mostSockets = Math.max(qq.mostSockets, gateway.clients.size)
    const say = (frame: object) => socket.send(JSON.stringify(frame))
    say({ op: 10, d: { heartbeat_interval: 50 } })
    socket.on('message', (data: Buffer) => {
      const { op, d } = JSON.parse(data.toString()) as { op: number; d: Record<string, unknown> }
      if (op === 1) return say({ op: 11 })
      if (d['token'] !== `QQBot ${TOKEN}`) return socket.close(4004)
      if (op === 2) {
        qq.greetings.push('identify')
        const intents = (1 << 30) | (1 << 12) | (1 << 25)
        if (d['intents'] !== intents || String(d['shard']) !== '0,1') return socket.close(4013)
        say({ op: 0, s: 1, t: 'READY', d: { session_id: SESSION, user: { id: '1', username: 'test' } } })
      } else {
        qq.greetings.push('resume')
        if (d['session_id'] !== SESSION) return say({ op: 9, d: false })
        for (const event of events) if (event.s > Number(d['seq'])) say({ op: 0, ...event })
        say({ op: 0, t: 'RESUMED', d: '' })
      }
      line = socket
    })
  })
  const stop = () => {
    for (const socket of gateway.clients) socket.terminate()
    return server.stop()
  }
  return Object.assign(qq, { ...server, stop })
}
