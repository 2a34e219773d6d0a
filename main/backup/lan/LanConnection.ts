import os from 'node:os'
import { connect, type TLSSocket } from 'node:tls'

import { app } from '@runtime'

import { backupErrorCodes } from '@shared/ipc/backup'
import { IpcError } from '@shared/ipc/IpcError'

import { loggerService } from '../../core/logger'
import {
  type ControlMessage,
  createFrameHeader,
  derivePairingKey,
  PAIRING_IDENTITY,
  TLS_OPTIONS,
} from './protocol'

const logger = loggerService.withContext('LanTransferService')

const KEEP_ALIVE_MS = 30_000
const MAX_LINE_BUFFER_SIZE = 1024 * 1024
const MAX_CONSECUTIVE_JSON_ERRORS = 5

interface Wait {
  settle(outcome: ControlMessage | Error): void
}

interface ConnectionOptions {
  host: string
  port: number
  pairingCode: string
  timeoutMs: number
  /** Of messages that nobody waits for. */
  onMessage(message: ControlMessage): void
  onError(error: Error): void
  onClose(): void
}

/** One encrypted connection to a receiver that knows the pairing code. */
export class LanConnection {
  private readonly waits = new Map<string, Wait>()
  private readonly unfinished: Buffer[] = []
  private unfinishedBytes = 0
  private invalidLines = 0

  private constructor(
    private readonly socket: TLSSocket,
    private readonly options: ConnectionOptions,
  ) {
    socket.on('data', (data: Buffer) => this.read(data))
    socket.on('error', (error) => {
      logger.warn('LAN transfer socket error', error)
      options.onError(error)
    })
    socket.on('close', () => {
      logger.info('LAN transfer socket closed')
      this.rejectAll(new Error('LAN transfer socket closed'))
      options.onClose()
    })
  }

  /** Answers what the receiver said to the greeting. Nothing at all is sent to one that doesn't have the code. */
  static async open(
    options: ConnectionOptions,
  ): Promise<{ connection: LanConnection; greeting: ControlMessage }> {
    const { host, port, pairingCode, timeoutMs } = options
    const key = await derivePairingKey(pairingCode)
    const socket = connect({
      host,
      port,
      ...TLS_OPTIONS,
      pskCallback: () => ({ psk: key, identity: PAIRING_IDENTITY }),
      // There are no certificates: who has the key is the right one.
      checkServerIdentity: () => undefined,
    })
    const opened = Promise.withResolvers<void>()
    socket.once('secureConnect', opened.resolve)
    socket.once('close', () =>
      opened.reject(
        new IpcError(
          backupErrorCodes.WRONG_PAIRING_CODE,
          'The device refuses the connection. Is the pairing code right?',
        ),
      ),
    )
    socket.setTimeout(timeoutMs, () => socket.destroy(new Error('Handshake timed out')))
    // A failure before the connection stands is told by this call alone.
    const onError = (error: Error) => {
      const isPairing = /alert|SSL|TLS|decrypt/i.test(
        `${(error as NodeJS.ErrnoException).code} ${error.message}`,
      )
      if (!isPairing) opened.reject(error)
    }
    socket.on('error', onError)
    await opened.promise
    socket.off('error', onError)
    socket.setKeepAlive(true, KEEP_ALIVE_MS)
    const connection = new LanConnection(socket, options)
    const answer = connection.waitFor('handshake_ack', { timeoutMs })
    connection.send({
      type: 'handshake',
      deviceName: os.hostname(),
      version: app.version,
      platform: process.platform,
    })
    const greeting = await answer
    if (greeting.accepted !== true) {
      socket.destroy()
      throw new Error(textOf(greeting.message) ?? 'Handshake rejected by remote device')
    }
    socket.setTimeout(0)
    return { connection, greeting }
  }

  get isUsable(): boolean {
    return !this.socket.destroyed && this.socket.writable
  }

  close(error: Error): Promise<void> {
    this.rejectAll(error)
    if (this.socket.closed) return Promise.resolve()
    return new Promise((resolve) => {
      this.socket.once('close', () => resolve())
      this.socket.destroy()
    })
  }

  // ---- sending ------------------------------------------------------------------------------------------------

  send(message: ControlMessage): void {
    this.assertUsable()
    this.socket.write(`${JSON.stringify(message)}\n`)
  }

  /** Resolves when there is room for the next one. */
  async sendChunk(transferId: string, chunkIndex: number, data: Buffer, signal: AbortSignal): Promise<void> {
    signal.throwIfAborted()
    this.assertUsable()
    this.socket.cork()
    this.socket.write(createFrameHeader(transferId, chunkIndex, data.length))
    const hasRoom = this.socket.write(data)
    this.socket.uncork()
    if (hasRoom) return
    const drained = Promise.withResolvers<void>()
    const onClose = () => drained.reject(new Error('Socket closed while waiting for drain'))
    const onAbort = () => drained.reject(signal.reason as Error)
    this.socket.once('drain', drained.resolve)
    this.socket.once('close', onClose)
    signal.addEventListener('abort', onAbort)
    try {
      await drained.promise
    } finally {
      this.socket.off('drain', drained.resolve)
      this.socket.off('close', onClose)
      signal.removeEventListener('abort', onAbort)
    }
  }

  private assertUsable(): void {
    if (!this.isUsable) throw new Error('Socket is not writable')
  }

  // ---- answers --------------------------------------------------------------------------------------------------

  /** An answer has the type and the transfer that it is for, and nothing else that could be meant. */
  waitFor(
    type: string,
    { transferId, timeoutMs, signal }: { transferId?: string; timeoutMs: number; signal?: AbortSignal },
  ): Promise<ControlMessage> {
    const key = keyOf({ type, transferId })
    return new Promise((resolve, reject) => {
      const settle = (outcome: ControlMessage | Error) => {
        clearTimeout(timer)
        signal?.removeEventListener('abort', onAbort)
        this.waits.delete(key)
        if (outcome instanceof Error) reject(outcome)
        else resolve(outcome)
      }
      const onAbort = () => settle(signal!.reason as Error)
      const timer = setTimeout(() => settle(new Error(`Timeout waiting for ${type}`)), timeoutMs)
      this.waits.set(key, { settle })
      if (signal?.aborted) onAbort()
      else signal?.addEventListener('abort', onAbort)
    })
  }

  private rejectAll(error: Error): void {
    for (const { settle } of this.waits.values()) settle(error)
  }

  private read(data: Buffer): void {
    this.unfinished.push(data)
    this.unfinishedBytes += data.length
    if (this.unfinishedBytes > MAX_LINE_BUFFER_SIZE) {
      logger.warn('Line buffer exceeded maximum size, resetting')
      this.socket.destroy(new Error('Control message too large'))
      return
    }
    if (!data.includes(0x0a)) return
    const lines = Buffer.concat(this.unfinished).toString('latin1').split('\n')
    const rest = Buffer.from(lines.pop()!, 'latin1')
    this.unfinished.splice(0, Infinity, rest)
    this.unfinishedBytes = rest.length
    for (const line of lines) this.handleControlLine(Buffer.from(line, 'latin1').toString().trim())
  }

  private handleControlLine(line: string): void {
    if (line === '') return
    let message: ControlMessage
    try {
      message = JSON.parse(line) as ControlMessage
      this.invalidLines = 0
    } catch {
      this.invalidLines += 1
      logger.warn('Received invalid JSON control message', { line, count: this.invalidLines })
      if (this.invalidLines < MAX_CONSECUTIVE_JSON_ERRORS) return
      const problem = `Protocol error: ${this.invalidLines} consecutive invalid messages, disconnecting`
      this.socket.destroy(new Error(problem))
      return
    }
    if (!message?.type) {
      logger.warn('Received control message without type')
      return
    }
    const wait = this.waits.get(keyOf(message))
    if (wait) wait.settle(message)
    else this.options.onMessage(message)
  }
}

const keyOf = ({ type, transferId, chunkIndex }: ControlMessage): string =>
  [type, transferId, chunkIndex]
    .filter((part) => part !== undefined)
    .map((part) => (typeof part === 'string' ? part : JSON.stringify(part)))
    .join(':')

export const textOf = (value: unknown): string | undefined =>
  typeof value === 'string' && value !== '' ? value : undefined
