import { type WebSocket, WebSocketServer } from 'ws'

import { startPlatformServer } from './platformServer.ts'

const BOT_TOKEN = 'xoxb-the-token-of-the-test-bot'
const APP_TOKEN = 'xapp-the-token-of-the-test-app'
const LONGEST = 4000

/**
 * Plays Slack: a socket for what happens, which is sent again until the bot thanks for it, and its channels.
 *
 *     slack.write('C1', 'Hello')
 */
export async function startSlack() {
  const sent: { ts: string; channel: string; text: string; edits: number; thread?: string }[] = []
  const documents: { channel: string; filename: string; content: string; thread?: string }[] = []
  const posted = new Map<string, (typeof sent)[number]>()
  const uploads = new Map<string, Buffer>()
  const files = new Map<string, Buffer>()
  /** What nobody has thanked for yet. */
  const waiting = new Map<string, object>()
  const handedOver: object[] = []
  let line: WebSocket | undefined
  let count = 0

  const slack = {
    botToken: BOT_TOKEN,
    appToken: APP_TOKEN,
    sent,
    documents,
    /** The messages with a mark on them, as "<channel> <ts>". */
    reactions: new Set<string>(),
    /** How many sockets there have been. */
    greetings: 0,
    sockets: 0,
    mostSockets: 0,
    /** So many envelopes are sent again over a new socket although they were thanked for. */
    sendsAgain: 0,
    /** Slack takes so long to look up a name. */
    untilNamed: Promise.resolve(),
    refusals: [] as { status: number; headers?: Record<string, string>; body: unknown }[],
    /** The time of the message, which names it. */
    write(channel: string, text: string, more: Record<string, unknown> = {}) {
      const ts = newTime()
      const event = { type: 'message', channel, user: 'UADA', text, ts, ...more }
      slack.happen('events_api', { type: 'event_callback', event })
      return ts
    },
    command(channel: string, command: string, text = '') {
      const user = { user_id: 'UADA', user_name: 'ada' }
      slack.happen('slash_commands', { command, text, channel_id: channel, ...user })
    },
    happen(type: string, payload: object) {
      const envelope = {
        envelope_id: `envelope-${(count += 1)}`,
        type,
        payload,
        accepts_response_payload: false,
      }
      waiting.set(envelope.envelope_id, envelope)
      line?.send(JSON.stringify(envelope))
    },
    /** Its description, as it comes with a message. */
    addFile(name: string, content: Buffer, mimetype = 'text/plain') {
      files.set(`/files/${name}`, content)
      return { name, mimetype, size: content.length, url_private: `${server.url}/files/${name}` }
    },
    /** As the platform does before it closes a socket, or, without a reason, as a network does. */
    breakLine: (reason?: string) =>
      reason ? line?.send(JSON.stringify({ type: 'disconnect', reason })) : line?.terminate(),
  }
  const newTime = () => `1700000000.${String((count += 1)).padStart(6, '0')}`

  const methods: Record<string, (args: Record<string, string>) => object> = {
    'auth.test': () => ({ user: 'test', user_id: 'UBOT' }),
    'users.info': ({ user }) => {
      if (user !== 'UADA') throw new Error('user_not_found')
      return { user: { name: 'ada', real_name: 'Ada Lovelace' } }
    },
    'chat.postMessage': ({ channel = '', text = '', client_msg_id = newTime(), thread_ts }) => {
      refuseLong(text)
      const message = posted.get(client_msg_id) ?? {
        ts: newTime(),
        channel,
        text,
        edits: 0,
        ...(thread_ts && { thread: thread_ts }),
      }
      if (!posted.has(client_msg_id)) sent.push(message)
      posted.set(client_msg_id, message)
      return { ts: message.ts }
    },
    'chat.update': ({ ts, text = '' }) => {
      refuseLong(text)
      const message = sent.find((known) => known.ts === ts)
      if (!message) throw new Error('message_not_found')
      Object.assign(message, { text, edits: message.edits + 1 })
      return { ts }
    },
    'reactions.add': ({ channel, timestamp }) => {
      slack.reactions.add(`${channel} ${timestamp}`)
      return {}
    },
    'reactions.remove': ({ channel, timestamp }) => {
      if (!slack.reactions.delete(`${channel} ${timestamp}`)) throw new Error('no_reaction')
      return {}
    },
    'files.getUploadURLExternal': ({ filename = '', length }): { upload_url: string; file_id: string } => {
      if (!filename || !Number(length)) throw new Error('invalid_arguments')
      return { upload_url: `${server.url}/upload/${filename}`, file_id: filename }
    },
    'files.completeUploadExternal': ({ channel_id = '', files: done, thread_ts }) => {
      for (const { id } of done as unknown as { id: string }[]) {
        documents.push({
          channel: channel_id,
          filename: id,
          content: uploads.get(id)!.toString(),
          ...(thread_ts && { thread: thread_ts }),
        })
      }
      return {}
    },
  }
  /** They take their arguments from the address alone. */
  const readers = new Set(['users.info', 'files.getUploadURLExternal'])

  const server = await startPlatformServer<Record<string, string>>(async ({ path, headers, raw, body }) => {
    const { pathname, searchParams } = new URL(path, `http://${headers.host}`)
    const [, method = ''] = /^\/api\/(.*)$/.exec(pathname) ?? []
    const refuse = (error: string) => ({ body: { ok: false, error } })
    if (pathname.startsWith('/upload/')) {
      uploads.set(pathname.slice('/upload/'.length), raw)
      return { body: `OK - ${raw.length}` }
    }
    if (method === 'apps.connections.open') {
      if (headers.authorization !== `Bearer ${APP_TOKEN}`) return refuse('invalid_auth')
      return { body: { ok: true, url: `ws://${headers.host}/link/?ticket=${count}` } }
    }
    const isKnown = headers.authorization === `Bearer ${BOT_TOKEN}`
    if (pathname.startsWith('/files/')) {
      // Whoever has no right to it gets the page on which people sign in.
      return isKnown
        ? { body: files.get(pathname) }
        : { headers: { 'content-type': 'text/html; charset=utf-8' }, body: '<html>Sign in</html>' }
    }
    if (!isKnown) return refuse('invalid_auth')
    const refusal = method.startsWith('chat.') && slack.refusals.shift()
    if (refusal) return refusal
    if (method === 'users.info') await slack.untilNamed
    try {
      const answer = methods[method]
      if (!answer) return refuse('unknown_method')
      return { body: { ok: true, ...answer(readers.has(method) ? Object.fromEntries(searchParams) : body) } }
    } catch (error) {
      return refuse((error as Error).message)
    }
  })

  const sockets = new WebSocketServer({ server: server.http })
  sockets.on('connection', (socket) => {
    slack.greetings += 1
    slack.sockets += 1
    slack.mostSockets = Math.max(slack.mostSockets, slack.sockets)
    socket.on('close', () => {
      slack.sockets -= 1
      if (line === socket) line = undefined
    })
    socket.on('message', (data: Buffer) => {
      const { envelope_id } = JSON.parse(data.toString()) as { envelope_id: string }
      const envelope = waiting.get(envelope_id)
      if (envelope) handedOver.push(envelope)
      waiting.delete(envelope_id)
    })
    const say = (frame: object) => socket.send(JSON.stringify(frame))
    say({ type: 'hello', num_connections: slack.sockets, connection_info: { app_id: 'A1' } })
    const again = slack.sendsAgain > 0 ? handedOver.slice(-slack.sendsAgain) : []
    for (const envelope of [...again, ...waiting.values()]) say({ ...envelope, retry_attempt: 1 })
    line = socket
  })
  const stop = () => {
    for (const socket of sockets.clients) socket.terminate()
    return server.stop()
  }
  return Object.assign(slack, { ...server, stop })
}

function refuseLong(text: string): void {
  if (!text) throw new Error('no_text')
  if (text.length > LONGEST) throw new Error('msg_too_long')
}
