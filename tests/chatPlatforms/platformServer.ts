import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { closeServer } from '../support/closeServer.ts'

export interface PlatformRequest<Body = Record<string, unknown>> {
  method: string
  /** With its query. */
  path: string
  headers: IncomingMessage['headers']
  raw: Buffer
  /** As JSON; an empty object when it is none. */
  body: Body
}

type Answer = { status?: number; headers?: Record<string, string>; body: unknown } | undefined

/**
 * The HTTP side of a chat platform on this computer. Each platform has a file here that plays it; one with a long
 * connection opens it on `http`.
 */
export async function startPlatformServer<Body extends object = Record<string, unknown>>(
  /** Nothing answered: the request stays open until its sender gives up. */
  answer: (request: PlatformRequest<Body>, response: ServerResponse) => Answer | Promise<Answer>,
): Promise<PlatformServer<Body>> {
  const requests: PlatformRequest<Body>[] = []
  const losses: PlatformServer['losses'] = []
  const http = createServer(async (incoming, response) => {
    const chunks: Buffer[] = []
    for await (const chunk of incoming) chunks.push(chunk as Buffer)
    const raw = Buffer.concat(chunks)
    const { method = 'GET', url: path = '/', headers } = incoming
    const request = { method, path, headers, raw, body: parse(raw) as Body }
    requests.push(request)
    const { status = 200, headers: own, body } = (await answer(request, response)) ?? {}
    if (body === undefined || response.destroyed) return
    const loss = losses.shift()
    if (loss === 'line') return void response.socket?.destroy()
    if (loss) return void response.writeHead(502).end()
    const isBinary = Buffer.isBuffer(body)
    const type = isBinary ? 'application/octet-stream' : 'application/json'
    response.writeHead(status, { 'content-type': type, ...own }).end(isBinary ? body : JSON.stringify(body))
  })
  await new Promise<void>((resolve) => http.listen(0, '127.0.0.1', resolve))
  return {
    url: `http://127.0.0.1:${(http.address() as AddressInfo).port}`,
    http,
    requests,
    losses,
    stop: () => closeServer(http),
  }
}

export interface PlatformServer<Body = Record<string, unknown>> {
  url: string
  http: Server
  /** All that was asked, the oldest first. */
  requests: PlatformRequest<Body>[]
  /** What becomes of the next answers on their way: the platform has done its work, and the bot doesn't hear of it. */
  losses: ('gateway' | 'line')[]
  stop(): Promise<void>
}

function parse(raw: Buffer): unknown {
  try {
    return JSON.parse(raw.toString())
  } catch {
    return {}
  }
}
