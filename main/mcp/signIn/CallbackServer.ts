import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'

import { drawCallbackPage } from '../../ai/providers/oauth/callbackPage'
import { loggerService } from '../../core/logger'
import { raceWithAbort } from '@shared/utils/raceWithAbort'

const logger = loggerService.withContext('Mcp:OAuthCallbackServer')

const HOST = '127.0.0.1'
const PATH = '/oauth/callback'
/** Services remember the address, so it should stay the same. */
const PORT = 12346

/** Takes the browser's return from all sign-ins under way, told apart by their `state`, and listens only meanwhile. */
class CallbackServer {
  private readonly waits = new Map<string, PromiseWithResolvers<string>>()
  private server: Promise<Server> | undefined

  /** The address to which a service must send the browser. */
  async open(state: string): Promise<string> {
    const wait = Promise.withResolvers<string>()
    wait.promise.catch(() => {}) // It may fail before somebody waits for it.
    this.waits.set(state, wait)
    this.server ??= listen(PORT, this.answer).catch(() => listen(0, this.answer))
    const { port } = (await this.server).address() as AddressInfo
    return `http://${HOST}:${port}${PATH}`
  }

  waitForAuthCode(state: string, signal: AbortSignal): Promise<string> {
    return raceWithAbort(this.waits.get(state)!.promise, signal)
  }

  forget(state: string): void {
    this.waits.delete(state)
    if (this.waits.size > 0) return
    void this.server?.then((server) => server.close())
    this.server = undefined
  }

  private readonly answer = (request: IncomingMessage, response: ServerResponse): void => {
    const url = URL.parse(request.url ?? '', `http://${HOST}`)
    const query = url?.searchParams
    const wait = this.waits.get(query?.get('state') ?? '')
    // Else the browser would keep the port open for further requests.
    response.setHeader('Connection', 'close')
    if (url?.pathname !== PATH) return void response.writeHead(404).end()
    const code = query?.get('code')
    const isWelcome = Boolean(wait && code)
    response
      .writeHead(isWelcome ? 200 : 400, { 'Content-Type': 'text/html; charset=utf-8' })
      .end(drawCallbackPage(isWelcome))
    // Any page can call this address, so what nobody waits for ends no sign-in.
    if (!wait) logger.warn('Ignored a callback that belongs to no sign-in')
    else if (code) wait.resolve(code)
    else wait.reject(new Error(query?.get('error_description') ?? query?.get('error') ?? 'No code came back'))
  }
}

export const callbackServer = new CallbackServer()

function listen(port: number, answer: (request: IncomingMessage, response: ServerResponse) => void) {
  return new Promise<Server>((resolve, reject) => {
    const server = createServer(answer)
    server.once('error', reject).listen(port, HOST, () => resolve(server))
  })
}
