import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import { setImmediate as turn, setTimeout as sleep } from 'node:timers/promises'

import { type Answer, reasonOf, type Refusal, RefusalError, settle } from './answer.ts'
import type { Call, Dialect, Frame, WireRequest } from './dialect.ts'
import { anthropic } from './dialects/anthropic.ts'
import { gemini } from './dialects/gemini.ts'
import { ollama } from './dialects/ollama.ts'
import { openaiChat } from './dialects/openaiChat.ts'
import { openaiResponses } from './dialects/openaiResponses.ts'
import { friendly } from './friendly.ts'
import { refuseAs, THOUGHTS_IN } from './services.ts'
import { findTable, MODELS } from './tables.ts'
import { closeServer } from '../support/closeServer.ts'

export type { Answer, BreakOff, Refusal } from './answer.ts'

/**
 * One server that stands in for all model services: OpenAI (chat completions and responses), Anthropic, Gemini
 * and Ollama, with model lists, embeddings and reranking.
 *
 *     await using server = await startModelServer()
 *     server.next('Good morning', { refuse: { status: 429, headers: { 'retry-after': '1' } } })
 *     … point a provider at server.url and ask its model twice …
 *     expect(server.requests[0].headers['authorization']).toBe('Bearer key-1')
 *
 * With `as` it refuses what that service refuses, and so it does below "/playing/<id>": several services may be asked at once.
 */
export async function startModelServer(options: ModelServerOptions = {}): Promise<ModelServer> {
  const { port = 0, keys, models = MODELS, anyAddress = false, as } = options
  const requests: ServedRequest[] = []
  const scripted: Reply[] = []
  const served = new Map<string, { status: number; body: Served }>()
  const ending = new AbortController()

  const http = createServer((incoming, response) => {
    answer(incoming, response).catch((error: unknown) => {
      if (ending.signal.aborted || response.destroyed) return
      // A mistake in a script must be seen by whoever wrote it.
      console.error('The model server failed:', error)
      json(response, 500, { error: { message: String(error) } })
    })
  })

  async function answer(incoming: IncomingMessage, response: ServerResponse): Promise<void> {
    const request = await receive(incoming)
    const [prefix = '', service = as] = /^\/playing\/([^/]+)/.exec(request.path) ?? []
    request.path = request.path.slice(prefix.length)
    requests.push(request)
    response.on('close', () => (request.isCutOff = !response.writableFinished))

    const own = served.get(request.path)
    if (own) {
      const { body, status } = own
      if (Buffer.isBuffer(body)) return void response.writeHead(status).end(body)
      return json(response, status, typeof body === 'function' ? body(request) : body)
    }

    const dialect = DIALECTS.find(({ address }) => request.method === 'POST' && address.test(request.path))
    const table = dialect ? undefined : findTable(request)
    const speaker = dialect ?? openaiChat
    try {
      if (!(dialect || table) || !(anyAddress || prefix || isWellFormed(request.path)))
        throw new RefusalError({ status: 404, message: `Invalid URL (${request.method} ${request.path})` })
      checkKey(speaker.key(request) ?? request.headers['x-api-key'] ?? request.headers['x-goog-api-key'])
      const body = table?.(request, models)
      const call = dialect?.read(request)
      if (request.method === 'POST') refuseAs(service, request, call?.model)
      request.call = call && { ...call, thoughtsIn: THOUGHTS_IN[service ?? ''] }
      // Lists are never scripted: an application may ask for them at any time.
      const script = request.method === 'GET' ? {} : await nextAnswer(request)
      if (script.silent) return
      if (script.delay) await sleep(script.delay, undefined, { signal: ending.signal })
      if (script.refuse) throw new RefusalError(script.refuse)
      if (dialect && request.call) await speak(response, dialect, request.call, script)
      else json(response, 200, body)
    } catch (error) {
      if (!(error instanceof RefusalError)) throw error
      const { refusal } = error
      request.refusal = reasonOf(refusal)
      json(response, refusal.status, speaker.error(refusal, reasonOf(refusal)), refusal.headers)
    }
  }

  function checkKey(key: string | undefined): void {
    // Like a local server, it takes requests without a key unless it was told which keys there are.
    if (keys && !(key && keys.includes(key))) throw new RefusalError({ status: 401 })
  }

  async function nextAnswer(request: ServedRequest): Promise<Answer> {
    const reply = scripted.shift() ?? server.reply
    const given = typeof reply === 'function' ? await reply(request) : reply
    return typeof given === 'string' ? { text: given } : given
  }

  async function speak(
    response: ServerResponse,
    dialect: Dialect,
    call: Call,
    script: Answer,
  ): Promise<void> {
    const content = settle(script, call.prompt)
    if (call.canSearch === false) content.sources = undefined
    let { breakOff } = script
    let frames: Frame[]
    if (call.isStreamed) frames = [...dialect.stream(content, call)]
    else {
      // An answer in one piece fails before it begins, or breaks off within that piece.
      if (breakOff?.by === 'error') throw new RefusalError({ status: 503 })
      breakOff = breakOff && { by: breakOff.by }
      frames = [{ data: JSON.stringify(dialect.whole(content, call)), isPiece: true }]
    }
    response.writeHead(200, { 'content-type': call.isStreamed ? dialect.streamType : 'application/json' })
    response.flushHeaders()
    await write(response, frames, { ...script, breakOff }, dialect, ending.signal)
  }

  await new Promise<void>((resolve, reject) => {
    http.once('error', reject)
    http.listen(port, '127.0.0.1', resolve)
  })
  const address = http.address() as { port: number }

  const stop = async () => {
    ending.abort()
    await closeServer(http)
  }
  const server: ModelServer = {
    url: `http://127.0.0.1:${address.port}`,
    requests,
    reply: options.reply ?? friendly,
    next: (...replies) => void scripted.push(...replies),
    reset() {
      requests.length = 0
      scripted.length = 0
      served.clear()
    },
    serve: (path, body, status = 200) => void served.set(path, { status, body }),
    stop,
    [Symbol.asyncDispose]: stop,
  }
  return server
}

export interface ModelServerOptions {
  port?: number
  /** The only keys it takes; without it any key does, and none. */
  keys?: string[]
  /** What its model lists name. Any other model answers too. */
  models?: string[]
  reply?: Reply
  /** The preset of the service that it plays; see `services.ts`. Without it, it takes whatever makes sense. */
  as?: string
  /** Takes addresses with no version, or with two, which the real services don't know. */
  anyAddress?: boolean
}

export interface ModelServer {
  /** Without a path and without a slash at its end. */
  url: string
  /** All that came in, oldest first, refused ones too. */
  requests: ServedRequest[]
  /** Answers the next requests in this order; after them `reply` holds again. */
  next(...replies: Reply[]): void
  /** Answers what `next` did not script. It may be replaced at any time. */
  reply: Reply
  /** Answers one address with this, whatever the method: catalogues, token services, odd model lists, pictures. */
  serve(path: string, body: Served, status?: number): void
  /** Forgets the requests that came and everything that was to be answered: for a server that serves several tests. */
  reset(): void
  stop(): Promise<void>
  [Symbol.asyncDispose](): Promise<void>
}

/** JSON, or a function of the request that gives it. A buffer is sent as it is. */
export type Served = object | string | ((request: ServedRequest) => unknown)

export type Reply = string | Answer | ((request: ServedRequest) => string | Answer | Promise<string | Answer>)

export interface ServedRequest extends WireRequest {
  method: string
  /** Read from the body, unless the request was refused. */
  call?: Call
  /** What was said of it when it was refused. */
  refusal?: string
  /** The connection ended before the answer did. */
  isCutOff: boolean
}

const DIALECTS: Dialect[] = [openaiChat, openaiResponses, anthropic, gemini, ollama]

/** Every address has exactly one version, except Ollama's own and Azure's deployments. */
const isWellFormed = (path: string) =>
  /^\/api\/|\/deployments\//.test(path) || path.match(/\/v\d+(?:beta\d*)?(?=\/)/g)?.length === 1

async function receive(incoming: IncomingMessage): Promise<ServedRequest> {
  const chunks: Buffer[] = []
  for await (const chunk of incoming) chunks.push(chunk as Buffer)
  const text = Buffer.concat(chunks).toString()
  const url = new URL(incoming.url!, 'http://localhost')
  return {
    method: incoming.method!,
    path: url.pathname,
    query: Object.fromEntries(url.searchParams),
    headers: Object.fromEntries(
      Object.entries(incoming.headers).map(([name, value]) => [name, [value].flat().join(', ')]),
    ),
    body: parse(text),
    isCutOff: false,
  }
}

function parse(text: string): unknown {
  try {
    return text ? JSON.parse(text) : undefined
  } catch {
    // The schemas refuse a text where an object is due.
    return text
  }
}

function json(response: ServerResponse, status: number, body: unknown, headers: Refusal['headers'] = {}) {
  response.writeHead(status, { 'content-type': 'application/json', ...headers }).end(JSON.stringify(body))
}

async function write(
  response: ServerResponse,
  frames: Frame[],
  { pace = 0, hold, breakOff, chunkSize }: Answer,
  dialect: Dialect,
  signal: AbortSignal,
): Promise<void> {
  const send = async (bytes: Buffer) => {
    for (let at = 0; at < bytes.length; at += chunkSize ?? bytes.length) {
      await new Promise<void>((resolve) =>
        response.write(bytes.subarray(at, at + (chunkSize ?? bytes.length)), () => resolve()),
      )
      if (chunkSize) await turn()
    }
  }
  const start = performance.now()
  const total = frames.filter(({ isPiece }) => isPiece).length
  let sent = 0
  for (const { data, isPiece } of frames) {
    if (response.destroyed) return
    const bytes = Buffer.from(data)
    if (breakOff && sent >= (breakOff.after ?? 0) && (isPiece || sent === total)) {
      const { by } = breakOff
      if (by === 'silence') return
      if (by === 'end') return void response.end()
      if (by === 'error') return void response.end(dialect.errorFrame('The engine is currently overloaded'))
      const cut = by === 'close' ? 0 : by === 'event' ? Math.ceil(bytes.length / 2) : insideCharacter(bytes)
      // An event without such a character is sent, and the next one is cut.
      if (cut !== undefined) {
        await send(bytes.subarray(0, cut))
        response.destroy()
        return
      }
    }
    if (isPiece && sent === hold?.after) {
      await hold.until
      if (response.destroyed) return
    }
    if (isPiece && pace) {
      const wait = start + sent * pace - performance.now()
      if (wait > 0) await sleep(wait, undefined, { signal })
    }
    await send(bytes)
    if (isPiece) sent += 1
  }
  response.end()
}

/** The place after the first byte of a character that has several. */
function insideCharacter(bytes: Buffer): number | undefined {
  const at = bytes.findIndex((byte) => byte >= 0xc0)
  return at < 0 ? undefined : at + 1
}
