import { type WebSocket, WebSocketServer } from 'ws'

import { readFrame, writeFrame } from '../../main/channels/adapters/feishu/feishuFrames.ts'
import { startPlatformServer } from './platformServer.ts'

const TOKEN = 'the-tenant-token-of-the-test-app'
const SERVICE = 7

/**
 * Plays the open platform of Feishu with its long connection, and the place where people make an app. An event that the
 * bot hasn't thanked for comes again with the next connection.
 *
 *     feishu.write('oc_1', 'text', { text: 'Hello' })
 */
export async function startFeishu() {
  const sent: { chat: string; type: string; content: Record<string, unknown> }[] = []
  const cards = new Map<string, ReturnType<typeof readCard>>()
  const files = new Map<string, Buffer>()
  /** What the bot has named, so that it is done once. */
  const done = new Map<string, string>()
  const events: { id: string; payload: Buffer }[] = []
  let line: WebSocket | undefined
  let count = 0

  const feishu = {
    appId: 'cli_0123456789abcdef',
    appSecret: 'the-app-secret',
    sent,
    cards,
    uploads: [] as { name: string; content: string }[],
    /** How the messages are marked at this moment. */
    reactions: new Map<string, { message: string; emoji: string }>(),
    mostSockets: 0,
    /** What somebody who has the code does next: nothing, at first. */
    registration: { error: 'authorization_pending' } as Record<string, unknown>,
    /** The id of the message. */
    write(chat_id: string, message_type: string, content: unknown) {
      const message_id = `om_${(count += 1)}`
      const event = {
        sender: { sender_id: { open_id: 'ou_ada' }, sender_type: 'user' },
        message: { message_id, chat_id, chat_type: 'p2p', message_type, content: JSON.stringify(content) },
      }
      const header = { event_id: message_id, event_type: 'im.message.receive_v1' }
      const payload = Buffer.from(JSON.stringify({ schema: '2.0', header, event }))
      events.push({ id: message_id, payload })
      if (line) push(line, events.at(-1)!)
      return message_id
    },
    addFile: (key: string, content: Buffer) => void files.set(key, content),
    breakLine: () => line?.terminate(),
  }

  /** In two frames, as long events come. */
  const push = (socket: WebSocket, { id, payload }: (typeof events)[number]) => {
    const half = Math.floor(payload.length / 2)
    for (const [seq, part] of [payload.subarray(0, half), payload.subarray(half)].entries()) {
      const headers = { type: 'event', message_id: id, sum: '2', seq: String(seq), trace_id: id }
      const frame = {
        seqId: 2n ** 63n + 1n,
        logId: 300n,
        service: SERVICE,
        method: 1,
        headers,
        payload: part,
      }
      socket.send(writeFrame(frame))
    }
  }

  const server = await startPlatformServer<Record<string, string>>(
    async ({ path, method, headers, raw, body }) => {
      const [, place = ''] = /^(?:\/open-apis)?(\/[^?]*)/.exec(path) ?? []
      const ok = (data: unknown = {}) => ({ body: { code: 0, msg: 'ok', data } })
      if (place === '/oauth/v1/app/registration') {
        const action = new URLSearchParams(raw.toString()).get('action')
        if (action === 'init') return { body: { supported_auth_methods: ['client_secret'] } }
        const code = { device_code: 'd', verification_uri_complete: 'https://example.com/scan?code=d' }
        if (action === 'begin') return { body: { ...code, interval: 0.01, expires_in: 600 } }
        return { status: feishu.registration['error'] ? 400 : 200, body: feishu.registration }
      }
      const isKnown = (id?: string, secret?: string) => id === feishu.appId && secret === feishu.appSecret
      if (place === '/auth/v3/tenant_access_token/internal') {
        return isKnown(body['app_id'], body['app_secret'])
          ? { body: { code: 0, msg: 'ok', tenant_access_token: TOKEN, expire: 7200 } }
          : { body: { code: 10014, msg: 'app secret invalid' } }
      }
      if (place === '/callback/ws/endpoint') {
        if (!isKnown(body['AppID'], body['AppSecret'])) return { body: { code: 514, msg: 'auth failed' } }
        const URL = `ws://${headers.host}/ws?device_id=1&service_id=${SERVICE}`
        return ok({
          URL,
          ClientConfig: { PingInterval: 1, ReconnectCount: -1, ReconnectInterval: 1, ReconnectNonce: 1 },
        })
      }
      if (headers.authorization !== `Bearer ${TOKEN}`) {
        return { status: 400, body: { code: 99991663, msg: 'Invalid access token for authorization' } }
      }
      if (place === '/im/v1/messages') {
        const { receive_id = '', msg_type = '', content = '', uuid } = body
        if (uuid && done.has(uuid)) return ok({ message_id: done.get(uuid) })
        const parsed = JSON.parse(content) as Record<string, unknown>
        sent.push({ chat: receive_id, type: msg_type, content: parsed })
        const message_id = `om_sent_${sent.length}`
        if (uuid) done.set(uuid, message_id)
        return ok({ message_id })
      }
      const [, message = '', reaction] =
        /^\/im\/v1\/messages\/([^/]+)\/reactions(?:\/(.+))?$/.exec(place) ?? []
      if (message && method === 'DELETE') {
        feishu.reactions.delete(reaction!)
        return ok()
      }
      if (message) {
        const { emoji_type: emoji } = body['reaction_type'] as unknown as { emoji_type: string }
        const reaction_id = `r_${(count += 1)}`
        feishu.reactions.set(reaction_id, { message, emoji })
        return ok({ reaction_id })
      }
      const [, key] = /\/resources\/(.+)$/.exec(place) ?? []
      if (key)
        return files.has(key)
          ? { body: files.get(key) }
          : { status: 400, body: { code: 234003, msg: 'File not in msg.' } }
      const [, kind] = /^\/im\/v1\/(image|file)s$/.exec(place) ?? []
      if (kind) {
        const type = { 'content-type': headers['content-type']! }
        const form = await new Response(new Uint8Array(raw), { headers: type }).formData()
        const file = form.get(kind) as File
        feishu.uploads.push({
          name: (form.get('file_name') as string | null) ?? file.name,
          content: await file.text(),
        })
        return ok({ [`${kind}_key`]: `${kind}_${feishu.uploads.length}` })
      }
      const [, id = '', element] = /^\/cardkit\/v1\/cards(?:\/([^/]+)(\/elements\/.+)?)?$/.exec(place) ?? []
      if (!id) {
        cards.set(`card_${cards.size + 1}`, readCard(body['data']!))
        return ok({ card_id: `card_${cards.size}` })
      }
      const card = cards.get(id)!
      if (body['uuid'] && done.has(body['uuid'])) return ok()
      if (!(Number(body['sequence']) > card.sequence)) {
        return { status: 400, body: { code: 300317, msg: 'sequence number compare failed' } }
      }
      card.sequence = Number(body['sequence'])
      if (body['uuid']) done.set(body['uuid'], id)
      if (element) {
        if (!card.isStreaming) return { status: 400, body: { code: 300309, msg: 'streaming mode is closed' } }
        card.texts.push(body['content']!)
      } else {
        const { texts, isStreaming } = readCard((body['card'] as unknown as { data: string }).data)
        card.texts.push(...texts)
        card.isStreaming = isStreaming
      }
      return ok()
    },
  )

  const sockets = new WebSocketServer({ server: server.http, path: '/ws' })
  sockets.on('connection', (socket) => {
    line = socket
    feishu.mostSockets = Math.max(feishu.mostSockets, sockets.clients.size)
    socket.on('message', (data: Buffer) => {
      const frame = readFrame(data)
      const { method, service, headers, payload } = frame
      if (service !== SERVICE) return socket.close()
      if (method === 0) {
        const config = Buffer.from(JSON.stringify({ PingInterval: 1 }))
        return socket.send(writeFrame({ ...frame, headers: { type: 'pong' }, payload: config }))
      }
      const { code } = JSON.parse(Buffer.from(payload!).toString()) as { code: number }
      const index = events.findIndex(({ id }) => id === headers['message_id'])
      if (code === 200 && index >= 0) events.splice(index, 1)
    })
    for (const event of events) push(socket, event)
  })
  const stop = () => {
    for (const socket of sockets.clients) socket.terminate()
    return server.stop()
  }
  return Object.assign(feishu, { ...server, stop })
}

function readCard(json: string) {
  const { config, body } = JSON.parse(json) as {
    config: { streaming_mode: boolean }
    body: { elements: { content: string }[] }
  }
  return {
    texts: body.elements.map(({ content }) => content),
    isStreaming: config.streaming_mode,
    sequence: 0,
  }
}
