import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http'

import { loggerService } from '../../../core/logger'
import { drawCallbackPage } from './callbackPage'
import { OAuthServiceError } from './errors'

const logger = loggerService.withContext('OAuthCallback')

export interface LoopbackConfig {
  /** Where the service sends the browser back to. */
  redirectUri: string
  path: string
  port: number
  /** The addresses of this computer that the browser may try. */
  hosts: readonly string[]
}

interface Wait {
  expectedState: string
  resolve: (code: string | null) => void
  reject: (error: OAuthServiceError) => void
}

/** Takes the browser's return from a sign-in page: for one sign-in at a time, and listening only while one waits. */
export class LoopbackCallbackTransport {
  private activeServers: Server[] = []
  private busy = false
  private wait: Wait | undefined

  constructor(private readonly config: LoopbackConfig) {}

  get isActive(): boolean {
    return this.busy
  }

  tryAcquire(): boolean {
    if (this.busy) return false
    return (this.busy = true)
  }

  /** Calls `onListening` when the browser may be sent away. Null when the transport was closed before a code came. */
  async waitForAuthorizationCode(
    expectedState: string,
    signal: AbortSignal,
    onListening: () => Promise<unknown>,
  ): Promise<string | null> {
    const { promise, resolve, reject } = Promise.withResolvers<string | null>()
    this.wait = { expectedState, resolve, reject }
    const onAbort = () => reject(new OAuthServiceError('Sign-in timed out'))
    signal.addEventListener('abort', onAbort, { once: true })
    if (signal.aborted) onAbort()
    else {
      this.listenEverywhere()
        .then(onListening)
        .catch((error: unknown) => reject(error))
    }
    try {
      return await promise
    } catch (error) {
      this.close()
      throw error
    } finally {
      signal.removeEventListener('abort', onAbort)
    }
  }

  close(): void {
    this.wait?.resolve(null)
    this.wait = undefined
    for (const server of this.activeServers.splice(0)) server.close()
    this.busy = false
  }

  private async listenEverywhere(): Promise<void> {
    await Promise.all(this.config.hosts.map((host) => this.listen(host)))
  }

  private async listen(host: string): Promise<void> {
    const { port } = this.config
    const server = createServer((request, response) => this.answer(request, response))
    this.activeServers.push(server)
    try {
      await new Promise<void>((resolve, reject) => {
        server.once('error', reject)
        server.listen(port, host, resolve)
      })
    } catch (error) {
      this.activeServers = this.activeServers.filter((other) => other !== server)
      const { code, message } = error as NodeJS.ErrnoException
      if (host === '::1' && code === 'EADDRNOTAVAIL') return // The computer speaks no IPv6.
      throw new OAuthServiceError(`Failed to start OAuth callback server on ${host}:${port}: ${message}`, {
        cause: error,
      })
    }
  }

  private answer(request: IncomingMessage, response: ServerResponse): void {
    const url = URL.parse(request.url ?? '', this.config.redirectUri)
    // Else the browser would keep the port open for further requests.
    response.setHeader('Connection', 'close')
    if (url?.pathname !== this.config.path) return void response.writeHead(404).end()
    const state = url.searchParams.get('state')
    const isAwaited = this.wait !== undefined && state === this.wait.expectedState
    const code = isAwaited ? url.searchParams.get('code') : null
    response
      .writeHead(200, { 'Content-Type': 'text/html; charset=utf-8' })
      .end(drawCallbackPage(Boolean(code)))
    // Any page can call this address, so what nobody waits for ends no sign-in.
    if (!isAwaited) logger.warn('Ignored a callback that belongs to no sign-in')
    else if (code) this.wait?.resolve(code)
    else this.wait?.reject(new OAuthServiceError(explainRefusal(url.searchParams.get('error'))))
  }
}

const explainRefusal = (error: string | null): string =>
  error ? `OAuth provider returned error: ${error}` : 'No authorization code received'
