import { readFileSync } from 'node:fs'
import http from 'node:http'
import type { AddressInfo } from 'node:net'
import path from 'node:path'

import { app } from '@runtime'
import { WebSocket, WebSocketServer } from 'ws'

import { application } from '../core/application'
import { devServerUrl } from '../core/ipc/sender'
import { BaseService, Conditions, Injectable, toDisposable } from '../core/lifecycle'
import { loggerService } from '../core/logger'
import { isDev } from '../core/platform'
import { type NetworkEvent, recordRequests } from './recorder'

const logger = loggerService.withContext('MainNetworkDevtools')

/** The panel knows it, too. */
const PORT = 9399
const EVENT_LIMIT = 500

/** Shows developers the requests of the main process, beside those of the page in its developer tools. */
@Injectable('MainNetworkDevtoolsService')
@Conditions([() => isDev])
export class MainNetworkDevtoolsService extends BaseService {
  private events: NetworkEvent[] = []
  private readonly clients = new Set<WebSocket>()
  private readonly allowedOrigins = new Set<string>()

  protected override async onInit(): Promise<void> {
    this.registerDisposable(
      toDisposable(
        recordRequests({
          add: (event) => this.add(event),
          change: (id, patch) => this.change(id, patch),
        }),
      ),
    )
    try {
      await this.startWebSocketServer()
    } catch (error) {
      logger.error('Failed to start Main Network DevTools websocket server', error)
    }
  }

  protected override onAllReady(): void {
    void installBundledDevtools('main-network', 'Main Network', ({ id }) =>
      this.allowedOrigins.add(`chrome-extension://${id}`),
    )
    installReactDevtools()
  }

  /** The same address also has the panel as a page, for browsers that take no extension. */
  async startWebSocketServer(port = PORT): Promise<number> {
    const server = http.createServer((request, response) => this.servePanel(request, response))
    const sockets = new WebSocketServer({ server })
    sockets.on('connection', (socket, { headers }) => this.accept(socket, headers.origin))
    sockets.on('error', () => {}) // The server below tells of the same.
    await new Promise<void>((resolve, reject) => {
      server.once('error', reject).listen(port, '127.0.0.1', resolve)
    })
    server.on('error', (error) => logger.error('Main Network DevTools websocket server error', error))
    this.registerDisposable(
      toDisposable(() => {
        for (const client of this.clients) client.close()
        this.clients.clear()
        sockets.close()
        server.close()
      }),
    )
    const { port: actual } = server.address() as AddressInfo
    this.allowedOrigins.add(`http://127.0.0.1:${actual}`)
    logger.info(`Main Network DevTools websocket server listening on 127.0.0.1:${actual}`)
    return actual
  }

  private servePanel({ url, headers }: http.IncomingMessage, response: http.ServerResponse): void {
    const name = url === '/' ? 'panel.html' : url?.slice(1)
    const isOurs = headers.host?.startsWith('127.0.0.1:') && (name === 'panel.html' || name === 'panel.js')
    if (!isOurs) return void response.writeHead(404).end()
    const type = name.endsWith('.js') ? 'text/javascript' : 'text/html'
    const file = path.join(folderOf('main-network'), name)
    response.writeHead(200, { 'Content-Type': `${type}; charset=utf-8` }).end(readFileSync(file))
  }

  private accept(socket: WebSocket, origin: string | undefined): void {
    if (!origin || !this.allowedOrigins.has(origin.toLowerCase().replace(/\/$/, '')))
      return socket.close(1008, 'Unauthorized origin')
    this.clients.add(socket)
    const forget = () => this.clients.delete(socket)
    socket.on('close', forget).on('error', forget)
    socket.on('message', (data: Buffer) => {
      if (isClearMessage(data.toString())) this.clear()
    })
    socket.send(JSON.stringify({ type: 'snapshot', events: this.events }))
  }

  private add(event: NetworkEvent): void {
    // Our own pages come through this process while they are live: thousands of sources that nobody looks for here.
    const pages = devServerUrl()
    if (pages && event.url.startsWith(pages)) return
    this.events.push(event)
    if (this.events.length <= EVENT_LIMIT) return this.broadcast({ type: 'event', event })
    this.events = this.events.slice(-EVENT_LIMIT)
    this.broadcast({ type: 'snapshot', events: this.events })
  }

  private change(id: string, patch: Partial<NetworkEvent>): void {
    const event = this.events.find((candidate) => candidate.id === id)
    if (event) this.broadcast({ type: 'event', event: Object.assign(event, patch) })
  }

  private clear(): void {
    this.events = []
    this.broadcast({ type: 'cleared' })
  }

  private broadcast(message: object): void {
    if (this.clients.size === 0) return
    const text = JSON.stringify(message)
    for (const client of this.clients) if (client.readyState === WebSocket.OPEN) client.send(text)
  }
}

function isClearMessage(text: string): boolean {
  try {
    return (JSON.parse(text) as { type?: unknown } | null)?.type === 'clear'
  } catch {
    return false // Whoever speaks otherwise is ignored.
  }
}

const folderOf = (name: string): string =>
  path.join(application.getPath('app.root.resources'), 'devtools', name)

async function installBundledDevtools(
  directoryName: string,
  displayName: string,
  onInstalled: (extension: { id: string; name: string }) => void,
): Promise<void> {
  try {
    const id = await app.loadExtension(folderOf(directoryName))
    onInstalled({ id, name: displayName })
    logger.info(`Added Extension: ${displayName}`)
  } catch (error) {
    logger.error(`Failed to install ${displayName} DevTools extension`, error)
  }
}

/** It comes from a shop that only the person's own browser may use. */
function installReactDevtools(): void {
  logger.warn('Failed to install React Developer Tools extension', { reason: 'It has to be added by hand' })
}
