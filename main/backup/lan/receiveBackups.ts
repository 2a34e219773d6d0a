import { createHash } from 'node:crypto'
import { createWriteStream, type WriteStream } from 'node:fs'
import { mkdir, rename, rm } from 'node:fs/promises'
import type { AddressInfo } from 'node:net'
import os from 'node:os'
import path from 'node:path'
import { createServer, type TLSSocket } from 'node:tls'

import { Bonjour } from 'bonjour-service'

import {
  type ControlMessage,
  createPairingCode,
  derivePairingKey,
  DISCOVERY_SERVICE_PROTOCOL,
  DISCOVERY_SERVICE_TYPE,
  type FileChunk,
  type FileStart,
  LAN_TRANSFER_MAX_FILE_SIZE,
  readMessage,
  TLS_OPTIONS,
} from './protocol.ts'

/**
 * Takes backups that the application sends over the local network, and shows a pairing code, which that asks for. Nothing
 * else receives them. An installed program does it by the order `--receive-backups FOLDER`, the sources by
 *
 *     npx node main/backup/lan/receiveBackups.ts FOLDER
 */
export async function receiveBackups(wished = 'Backups'): Promise<void> {
  const folder = path.resolve(wished)
  const { code } = await startLanReceiver(folder)
  process.stdout.write(`Backups go to ${folder}\nPairing code: ${code}\n`)
}

export async function startLanReceiver(folder: string, { isAnnounced = true } = {}) {
  await mkdir(folder, { recursive: true })
  const code = createPairingCode()
  const key = await derivePairingKey(code)
  const server = createServer({ ...TLS_OPTIONS, pskCallback: () => key }, (socket) => receive(socket, folder))
  server.on('tlsClientError', () => {}) // Somebody without the code.
  await new Promise<void>((resolve) => server.listen(0, resolve))
  const { port } = server.address() as AddressInfo
  const bonjour = isAnnounced ? new Bonjour() : undefined
  const announcement = {
    name: os.hostname(),
    type: DISCOVERY_SERVICE_TYPE,
    protocol: DISCOVERY_SERVICE_PROTOCOL,
    port,
  }
  bonjour?.publish({ ...announcement, protocol: 'tcp' })
  return {
    code,
    port,
    stop: async () => {
      await new Promise<void>((resolve) => (bonjour ? bonjour.unpublishAll(() => resolve()) : resolve()))
      bonjour?.destroy()
      server.close()
    },
  }
}

interface Arrival {
  start: FileStart
  place: string
  output: WriteStream
  hash: ReturnType<typeof createHash>
  size: number
  chunks: number
}

function receive(socket: TLSSocket, folder: string): void {
  let unread = Buffer.alloc(0)
  let arrival: Arrival | undefined
  const answer = (message: ControlMessage) => socket.write(`${JSON.stringify(message)}\n`)
  const giveUp = async () => {
    const unfinished = arrival
    arrival = undefined
    if (!unfinished) return
    unfinished.output.destroy()
    await rm(unfinished.output.path, { force: true })
  }

  const begin = (start: FileStart) => {
    const { transferId, fileName, fileSize } = start
    const isFine = path.basename(fileName) === fileName && fileSize <= LAN_TRANSFER_MAX_FILE_SIZE && !arrival
    if (isFine) {
      const place = path.join(folder, fileName)
      const output = createWriteStream(`${place}.part`, { mode: 0o600, flush: true })
      output.on('error', (error) => socket.destroy(error))
      arrival = { start, place, output, hash: createHash('sha256'), size: 0, chunks: 0 }
    }
    answer({ type: 'file_start_ack', transferId, accepted: isFine })
  }

  const take = ({ transferId, chunkIndex, data }: FileChunk) => {
    if (arrival?.start.transferId !== transferId) return // Of a transfer that was given up.
    if (chunkIndex !== arrival.chunks) throw new Error(`Chunk ${arrival.chunks} is missing`)
    arrival.chunks += 1
    arrival.size += data.length
    arrival.hash.update(data)
    // The bytes of the socket are overwritten.
    if (arrival.output.write(Buffer.from(data))) return
    socket.pause()
    arrival.output.once('drain', () => socket.resume())
  }

  const finish = async () => {
    if (!arrival) return
    const { start, place, output, hash, size } = arrival
    const { transferId } = start
    await new Promise<void>((resolve) => output.end(resolve))
    if (size !== start.fileSize || hash.digest('hex') !== start.checksum) {
      await giveUp()
      answer({ type: 'file_complete', transferId, success: false, error: 'The file arrived damaged' })
      return
    }
    await rename(output.path, place)
    arrival = undefined
    process.stdout.write(`A backup has arrived: ${path.basename(place)}\n`)
    answer({ type: 'file_complete', transferId, success: true, filePath: place })
  }

  const obey = async (line: string) => {
    if (line === '') return
    const message = JSON.parse(line) as ControlMessage
    if (message.type === 'handshake') answer({ type: 'handshake_ack', accepted: true })
    else if (message.type === 'ping') answer({ type: 'pong', payload: message.payload, received: true })
    else if (message.type === 'file_start') begin(message as FileStart)
    else if (message.type === 'file_end') await finish()
    else if (message.type === 'file_cancel') await giveUp()
  }

  socket.on('data', (data: Buffer) => {
    unread = Buffer.concat([unread, data])
    try {
      for (let message = readMessage(unread); message; message = readMessage(unread)) {
        if (message.chunk) take(message.chunk)
        else obey(message.line!).catch((error: Error) => socket.destroy(error))
        unread = unread.subarray(message.size)
        if (unread.length === 0) break
      }
    } catch (error) {
      socket.destroy(error as Error)
    }
  })
  socket.on('error', (error) => process.stderr.write(`The connection has failed: ${error.message}\n`))
  socket.on('close', () => void giveUp())
}

if (import.meta.main) await receiveBackups(process.argv[2])
