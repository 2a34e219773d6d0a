import type { ServerType } from '@hono/node-server'
import type { AddressInfo } from 'node:net'

import { loggerService } from '../core/logger'
import type { AppOptions } from './buildApp'

const logger = loggerService.withContext('ApiGateway')

/** Of a request until all of it is there; answers take as long as they take. */
const REQUEST_TIMEOUT_MS = 300_000
const KEEP_ALIVE_TIMEOUT_MS = 60_000

/** The gateway's application at one address. */
export class ApiGateway {
  private server: ServerType | undefined
  private starting: Promise<void> | undefined

  constructor(private readonly options: AppOptions) {}

  isRunning(): boolean {
    return this.server?.listening ?? false
  }

  get address(): AddressInfo | undefined {
    return (this.server?.address() as AddressInfo | null) ?? undefined
  }

  /** Does nothing while it runs. Fails when the address can't be had. */
  async start({ host, port }: { host: string; port: number }): Promise<void> {
    if (this.isRunning()) return
    this.starting ??= this.listen(host, port).finally(() => (this.starting = undefined))
    await this.starting
  }

  private async listen(host: string, port: number): Promise<void> {
    // Most people never need it, so it isn't loaded with the program.
    const [{ createAdaptorServer }, { buildApp }] = await Promise.all([
      import('@hono/node-server'),
      import('./buildApp'),
    ])
    const server = createAdaptorServer({
      fetch: buildApp(this.options).fetch,
      serverOptions: {
        requestTimeout: REQUEST_TIMEOUT_MS,
        keepAliveTimeout: KEEP_ALIVE_TIMEOUT_MS,
      },
    })
    await new Promise<void>((resolve, reject) => {
      server.once('error', reject)
      server.listen(port, host, resolve)
    })
    server.on('error', (error) => logger.error('The API gateway has a problem with its server', error))
    this.server = server
    logger.info('API server started', { host, port: this.address?.port })
  }

  /** Ends the answers on their way, too. */
  async stop(): Promise<void> {
    await this.starting?.catch(() => undefined)
    const { server } = this
    if (!server) return
    this.server = undefined
    const closed = new Promise<void>((resolve) => server.close(() => resolve()))
    if ('closeAllConnections' in server) server.closeAllConnections()
    await closed
    logger.info('API server stopped')
  }
}
