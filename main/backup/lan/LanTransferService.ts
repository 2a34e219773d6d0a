import { existsSync } from 'node:fs'
import { mkdir, rm } from 'node:fs/promises'
import { isIPv4 } from 'node:net'
import path from 'node:path'

import type { Bonjour, Browser, Service } from 'bonjour-service'

import type { HandlersOf } from '@shared/ipc/define'
import type {
  LanFileComplete,
  LanPeer,
  LanTransferEvent,
  lanTransferRoutes,
  LanTransferState,
} from '@shared/ipc/lanTransfer'
import { getErrorMessage } from '@shared/utils/errorMessage'

import { application } from '../../core/application'
import { isPathInside } from '../../core/fs'
import { BaseService, Injectable } from '../../core/lifecycle'
import { loggerService } from '../../core/logger'
import { createSingleFileName } from '../archiveNames'
import { backUpIntoFolder } from '../BackupManager'
import { LanConnection } from './LanConnection'
import { type ControlMessage, DISCOVERY_SERVICE_PROTOCOL, DISCOVERY_SERVICE_TYPE } from './protocol'
import { describeFile, sendFile } from './sendFile'

const logger = loggerService.withContext('LanTransferService')

const DEFAULT_HANDSHAKE_TIMEOUT_MS = 10_000
const LAN_TRANSFER_GLOBAL_TIMEOUT_MS = 30 * 60_000
const TEST_PAYLOAD = 'hello world'

interface ConnectRequest {
  peerId: string
  pairingCode: string
  timeoutMs?: number
}

type Distribute<Event> = Event extends unknown ? Omit<Event, 'timestamp'> : never

/** Finds devices on the local network that take backups, and sends one file at a time to one of them. */
@Injectable('LanTransferService')
export class LanTransferService extends BaseService {
  private bonjour: Bonjour | undefined
  private browser: Browser | undefined
  private readonly peers = new Map<string, LanPeer>()
  private lastUpdatedAt: number | undefined
  private lastError: string | undefined
  private connection: LanConnection | undefined
  private isConnecting = false
  /** To come back to the same device by itself. */
  private lastConnectOptions: ConnectRequest | undefined
  private reconnecting: Promise<unknown> | undefined
  private isSending = false
  private transfer: { transferId: string; fileName: string; controller: AbortController } | undefined

  protected override async onStop(): Promise<void> {
    const disposed = new Error('LAN transfer service disposed')
    this.transfer?.controller.abort(disposed)
    await this.connection?.close(disposed)
    this.stopDiscovery()
    this.peers.clear()
  }

  // ---- who is there -------------------------------------------------------------------------------------------

  async startDiscovery(): Promise<void> {
    this.stopDiscovery()
    this.peers.clear()
    this.lastError = undefined
    const fail = (error: unknown) => {
      logger.warn('LAN transfer discovery error', error)
      this.lastError = getErrorMessage(error)
      this.broadcastState()
    }
    const { Bonjour } = await import('bonjour-service')
    this.bonjour = new Bonjour({}, fail)
    this.browser = this.bonjour.find({ type: DISCOVERY_SERVICE_TYPE, protocol: DISCOVERY_SERVICE_PROTOCOL })
    this.browser.on('up', this.notePeer)
    this.browser.on('down', (service) => {
      if (this.peers.delete(idOf(service))) this.noteChange()
    })
    this.broadcastState()
  }

  stopDiscovery(): void {
    this.browser?.stop()
    this.bonjour?.destroy()
    this.browser = undefined
    this.bonjour = undefined
  }

  readonly notePeer = (service: Pick<Service, keyof Service & Announced>): void => {
    const peer = normalizeService(service)
    logger.info(`LAN peer detected: ${peer.name} (${peer.addresses.join(', ')})`)
    this.peers.set(peer.id, peer)
    this.noteChange()
  }

  getState = (): LanTransferState => ({
    peers: [...this.peers.values()],
    lastUpdatedAt: this.lastUpdatedAt,
    lastError: this.lastError,
  })

  private noteChange(): void {
    this.lastUpdatedAt = Date.now()
    this.broadcastState()
  }

  // ---- the connection -------------------------------------------------------------------------------------------

  async connectAndHandshake(request: ConnectRequest): Promise<ControlMessage> {
    if (this.isConnecting) throw new Error('LAN transfer client is busy')
    const peer = this.peers.get(request.peerId)
    if (!peer) throw new Error('Selected LAN peer is no longer available')
    if (!peer.port) throw new Error('Selected peer does not expose a TCP port')
    // Addresses of the other kind often need the name of a network card as well.
    const host = peer.addresses.find(isIPv4) ?? peer.addresses[0] ?? peer.host
    if (!host) throw new Error('Unable to resolve a reachable host for the peer')
    this.isConnecting = true
    try {
      await this.disconnect()
      const { connection, greeting } = await LanConnection.open({
        host,
        port: peer.port,
        pairingCode: request.pairingCode,
        timeoutMs: request.timeoutMs ?? DEFAULT_HANDSHAKE_TIMEOUT_MS,
        onMessage: (message) => this.handleMessage(message),
        onError: ({ message }) => this.broadcast({ type: 'error', message }),
        onClose: () => this.handleClose(),
      })
      logger.info(`Handshake accepted by ${peer.name}`)
      this.connection = connection
      this.lastConnectOptions = request
      connection.send({ type: 'ping', payload: TEST_PAYLOAD })
      this.broadcast({ type: 'ping_sent', payload: TEST_PAYLOAD })
      return greeting
    } catch (error) {
      this.broadcast({ type: 'error', message: getErrorMessage(error) })
      throw error
    } finally {
      this.isConnecting = false
    }
  }

  async disconnect(): Promise<void> {
    const { connection } = this
    this.connection = undefined
    const reason = new Error('LAN transfer socket disconnected')
    this.transfer?.controller.abort(reason)
    await connection?.close(reason)
  }

  private async ensureConnection(): Promise<LanConnection> {
    if (this.connection?.isUsable) return this.connection
    if (!this.lastConnectOptions) throw new Error('No active connection. Please connect to a peer first.')
    this.reconnecting ??= this.connectAndHandshake(this.lastConnectOptions).finally(
      () => (this.reconnecting = undefined),
    )
    await this.reconnecting
    return this.connection!
  }

  private handleMessage(message: ControlMessage): void {
    const { type, payload, received } = message
    if (type === 'pong') this.broadcast({ type, payload, received })
    else if (type === 'file_start_ack' || type === 'file_complete') {
      logger.debug('Ignoring late file transfer message', { type })
    } else this.broadcast({ type: 'error', message: `Unexpected control message type: ${type}` })
  }

  private handleClose(): void {
    if (!this.connection?.isUsable) this.connection = undefined
    this.transfer?.controller.abort(new Error('LAN transfer socket closed'))
    this.broadcast({ type: 'socket_closed', reason: 'connection_closed' })
  }

  // ---- a file -----------------------------------------------------------------------------------------------------

  async sendFile(filePath: string): Promise<LanFileComplete> {
    await this.ensureConnection()
    if (this.isSending) throw new Error('A file transfer is already in progress')
    this.isSending = true
    try {
      const start = await describeFile(filePath)
      // Reading a large file took a while.
      const connection = await this.ensureConnection()
      return await this.performFileTransfer(connection, filePath, start)
    } finally {
      this.isSending = false
    }
  }

  private async performFileTransfer(
    connection: LanConnection,
    filePath: string,
    start: Parameters<typeof sendFile>[2],
  ): Promise<LanFileComplete> {
    const { transferId, fileName } = start
    const controller = new AbortController()
    this.transfer = { transferId, fileName, controller }
    const timer = setTimeout(
      () => controller.abort(new Error('Transfer timed out (global timeout exceeded)')),
      LAN_TRANSFER_GLOBAL_TIMEOUT_MS,
    )
    const announce = (outcome: { success: boolean; filePath?: string; error?: string }) =>
      this.broadcast({ type: 'file_transfer_complete', transferId, fileName, ...outcome })
    try {
      const report = (progress: Parameters<Parameters<typeof sendFile>[4]>[0]) => this.broadcast(progress)
      const result = await sendFile(connection, filePath, start, controller.signal, report)
      announce({ success: result.success, filePath: result.filePath, error: result.error })
      return result
    } catch (error) {
      logger.error('File transfer failed', error)
      announce({ success: false, error: getErrorMessage(error) })
      throw error
    } finally {
      clearTimeout(timer)
      this.transfer = undefined
    }
  }

  cancelTransfer(): void {
    const { transfer } = this
    if (!transfer) return
    logger.info(`Cancelling file transfer: ${transfer.fileName}`)
    try {
      const { transferId } = transfer
      this.connection?.send({ type: 'file_cancel', transferId, reason: 'Cancelled by user' })
    } catch (error) {
      logger.warn('Failed to send cancel message', error)
    }
    transfer.controller.abort(new Error('Transfer cancelled by user'))
  }

  // ---- windows ------------------------------------------------------------------------------------------------------

  private broadcastState(): void {
    application.getReady('IpcApiService')?.broadcast('lan_transfer.state_changed', this.getState())
  }

  private broadcast(event: Distribute<LanTransferEvent>): void {
    const news = { ...event, timestamp: Date.now() } as LanTransferEvent
    application.getReady('IpcApiService')?.broadcast('lan_transfer.event', news)
  }
}

// ---- announcements --------------------------------------------------------------------------------------------------

type Announced = 'name' | 'host' | 'fqdn' | 'port' | 'type' | 'protocol' | 'addresses' | 'txt' | 'referer'

const idOf = ({ fqdn, name, host, port }: Pick<Service, 'fqdn' | 'name' | 'host' | 'port'>): string =>
  [fqdn || name, host, port].join('|')

function normalizeService(service: Pick<Service, Announced>): LanPeer {
  const { name, host, fqdn, port, type, protocol, addresses = [], referer } = service
  const txt = Object.entries((service.txt ?? {}) as Record<string, string | undefined>)
  return {
    id: idOf(service),
    name,
    host,
    fqdn,
    port,
    type,
    protocol,
    addresses: [...new Set([...addresses, referer?.address ?? ''])].filter((address) => address !== ''),
    ...(txt.length > 0 && { txt: Object.fromEntries(txt.map(([key, value]) => [key, value ?? ''])) }),
    updatedAt: Date.now(),
  }
}

// ---- routes -----------------------------------------------------------------------------------------------------------

const service = () => application.get('LanTransferService')

export const lanTransferHandlers: HandlersOf<typeof lanTransferRoutes> = {
  'lan_transfer.start_scan': () => service().startDiscovery(),
  'lan_transfer.stop_scan': () => service().stopDiscovery(),
  'lan_transfer.connect': async (request) => {
    const { message } = await service().connectAndHandshake(request)
    return {
      type: 'handshake_ack',
      accepted: true,
      message: typeof message === 'string' ? message : undefined,
    }
  },
  'lan_transfer.disconnect': () => service().disconnect(),
  'lan_transfer.send_file': ({ filePath }) => service().sendFile(filePath),
  'lan_transfer.cancel': () => service().cancelTransfer(),
  'lan_transfer.create_backup': () => createLanTransferBackup(),
  'lan_transfer.delete_backup': ({ path: place }) => deleteLanTransferBackup(place),
}

/** The database alone. */
async function createLanTransferBackup(): Promise<{ path: string }> {
  const folder = application.getPath('feature.lan_transfer.temp')
  await mkdir(folder, { recursive: true, mode: 0o700 })
  return { path: (await backUpIntoFolder(folder, createSingleFileName(folder), true)).result }
}

export async function deleteLanTransferBackup(place: string): Promise<boolean> {
  if (!isPathInside(path.resolve(place), application.getPath('feature.lan_transfer.temp'))) {
    logger.warn(`[BackupManager] Attempted to delete file outside temp directory: ${place}`)
    return false
  }
  if (!existsSync(place)) return false
  try {
    await rm(place, { recursive: true })
    return true
  } catch (error) {
    logger.error('[BackupManager] Failed to delete temp backup:', error)
    return false
  }
}
