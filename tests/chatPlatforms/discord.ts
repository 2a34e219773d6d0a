import { type WebSocket, WebSocketServer } from 'ws'

import { startPlatformServer } from './platformServer.ts'

const TOKEN = 'the-token-of-the-test-bot'
const LONGEST = 2000
/** What a bot must hear of to be of use. */
const INTENTS = 38_401

interface Event {
  s: number
  t: string
  d: Record<string, unknown>
}

/**
 * Plays Discord: its gateway, which goes on with a session where it broke, and its channels with the messages in them.
 *
 *     discord.write('1', 'Hello')
 */
export async function startDiscord() {
  const sent: { id: string; channel: string; content: string; edits: number }[] = []
  const documents: { channel: string; filename: string; content: string }[] = []
  const files = new Map<string, Buffer>()
  const nonces = new Map<string, (typeof sent)[number]>()
  /** The sessions that can be resumed, with all that has happened in them. */
  const sessions = new Map<string, Event[]>()
  let line: { socket: WebSocket; session: string } | undefined
  let count = 1000

  const discord = {
    token: TOKEN,
    sent,
    documents,
    /** The commands in the menu of the chats. */
    commands: [] as { name: string }[],
    /** What was answered to commands from the menu. */
    answers: [] as { type: number; data: { content?: string; flags?: number } }[],
    /** So long does Discord take to accept them. */
    untilAnswered: Promise.resolve(),
    /** How the gateway was greeted, the oldest first. */
    greetings: [] as string[],
    sockets: 0,
    mostSockets: 0,
    /** So often must a bot say that it lives. */
    heartbeatMs: 20_000,
    isDeaf: false,
    /** Called when the bot has left. */
    onLeft: () => {},
    /** Events that the bot has had already are sent again after a break. */
    sendsAgain: 0,
    refusals: [] as { status: number; body: unknown }[],
    /** The id of the message. */
    write(channel: string, content: string, more: Record<string, unknown> = {}) {
      const id = String((count += 1))
      const author = { id: '77', username: 'ada' }
      discord.happen('MESSAGE_CREATE', { id, channel_id: channel, guild_id: '5', author, content, ...more })
      return id
    },
    choose(channel: string, name: string) {
      const id = String((count += 1))
      const member = { user: { id: '77', username: 'ada' } }
      const which = { id, token: `answer-${id}`, type: 2, application_id: '9', data: { name } }
      discord.happen('INTERACTION_CREATE', { ...which, channel_id: channel, guild_id: '5', member })
    },
    happen(t: string, d: Event['d']) {
      for (const events of sessions.values()) events.push({ s: events.length + 1, t, d })
      if (line) say(line.socket, { op: 0, ...sessions.get(line.session)!.at(-1) })
    },
    addFile(name: string, content: Buffer) {
      files.set(`/files/${name}`, content)
      return { url: `${server.url}/files/${name}`, filename: name, size: content.length }
    },
    /** Ends the connection as the platform does, or, without a code, as a network does. */
    breakLine: (code?: number) => (code ? line?.socket.close(code) : line?.socket.terminate()),
    say: (frame: object) => line && say(line.socket, frame),
  }

  const server = await startPlatformServer(async ({ path, headers, raw, body }) => {
    const file = files.get(path)
    if (file) return { body: file }
    const [, place = ''] = /^\/api\/v10(\/.*)$/.exec(path) ?? []
    if (place.startsWith('/interactions/')) {
      await discord.untilAnswered
      discord.answers.push(body as (typeof discord.answers)[number])
      return { status: 204, body: '' }
    }
    if (headers.authorization !== `Bot ${TOKEN}` || !headers['user-agent']?.startsWith('DiscordBot (')) {
      return { status: 401, body: { message: '401: Unauthorized', code: 0 } }
    }
    if (place === '/gateway/bot') {
      const session_start_limit = { total: 1000, remaining: 999, reset_after: 0, max_concurrency: 1 }
      return { body: { url: `ws://${headers.host}/gateway`, shards: 1, session_start_limit } }
    }
    if (place === '/applications/9/commands') {
      discord.commands = body as unknown as { name: string }[]
      return { body }
    }
    const [, channel = '', id] = /^\/channels\/(\d+)\/messages(?:\/(\d+))?$/.exec(place) ?? []
    if (!channel) return { status: 204, body: '' }
    const refusal = discord.refusals.shift()
    if (refusal) return refusal
    if (headers['content-type']?.startsWith('multipart/')) {
      const form = await new Response(new Uint8Array(raw), {
        headers: { 'content-type': headers['content-type'] },
      }).formData()
      const document = form.get('files[0]') as File
      documents.push({ channel, filename: document.name, content: await document.text() })
      return { body: { id: String((count += 1)) } }
    }
    const { content, nonce = '' } = body as { content: string; nonce?: string }
    if (!content || content.length > LONGEST) {
      return { status: 400, body: { message: 'Invalid Form Body', code: 50_035 } }
    }
    const posted = body['enforce_nonce'] ? nonces.get(nonce) : undefined
    const known = id ? sent.find((message) => message.id === id) : posted
    if (id && !known) return { status: 404, body: { message: 'Unknown Message', code: 10_008 } }
    const message = known ?? { id: String((count += 1)), channel, content, edits: -1 }
    if (!known) sent.push(message)
    nonces.set(nonce, message)
    Object.assign(message, { content, edits: message.edits + 1 })
    return { body: message }
  })
  const say = (socket: WebSocket, frame: object) => socket.send(JSON.stringify(frame))

  const gateway = new WebSocketServer({ server: server.http })
  gateway.on('connection', (socket, { url, headers }) => {
    if (!url?.endsWith('?v=10&encoding=json')) return socket.close(4012)
    discord.sockets += 1
    discord.mostSockets = Math.max(discord.mostSockets, discord.sockets)
    let session = ''
    socket.on('close', (code) => {
      discord.sockets -= 1
      // A proper farewell ends the session, too.
      if (code === 1000 || code === 1001) sessions.delete(session)
      if (line?.socket === socket) line = undefined
      discord.onLeft()
    })
    say(socket, { op: 10, d: { heartbeat_interval: discord.heartbeatMs } })
    socket.on('message', (data: Buffer) => {
      const { op, d } = JSON.parse(data.toString()) as { op: number; d: Record<string, unknown> }
      if (op === 1) return discord.isDeaf || say(socket, { op: 11 })
      if (d['token'] !== TOKEN) return socket.close(4004)
      if (op === 2) {
        discord.greetings.push('identify')
        if (d['intents'] !== INTENTS) return socket.close(4013)
        session = `session-${(count += 1)}`
        const user = { id: '9', username: 'test', bot: true }
        const ready = {
          session_id: session,
          resume_gateway_url: `ws://${headers.host}/gateway`,
          application: { id: '9' },
          user,
        }
        sessions.set(session, [{ s: 1, t: 'READY', d: ready }])
        say(socket, { op: 0, ...sessions.get(session)![0] })
      } else {
        discord.greetings.push('resume')
        const events = sessions.get(String(d['session_id']))
        const seq = Number(d['seq'])
        if (!events || !(seq <= events.length)) return say(socket, { op: 9, d: false })
        session = String(d['session_id'])
        for (const event of events.slice(Math.max(1, seq - discord.sendsAgain)))
          say(socket, { op: 0, ...event })
        say(socket, { op: 0, s: events.length, t: 'RESUMED', d: {} })
      }
      line = { socket, session }
    })
  })
  const stop = () => {
    for (const socket of gateway.clients) socket.terminate()
    return server.stop()
  }
  return Object.assign(discord, { ...server, stop })
}
