import { randomUUID } from 'node:crypto'
import { createReadStream, type Stats } from 'node:fs'
import { stat } from 'node:fs/promises'
import path from 'node:path'

import type { LanFileComplete, LanTransferEvent } from '@shared/ipc/lanTransfer'

import { hash } from '../../core/atomicFiles/contentHash'
import { type LanConnection, textOf } from './LanConnection'
import { type FileStart, LAN_TRANSFER_CHUNK_SIZE, LAN_TRANSFER_MAX_FILE_SIZE } from './protocol'

const START_TIMEOUT_MS = 30_000
/** The other side checks the whole file before it answers. */
const COMPLETE_TIMEOUT_MS = 120_000

const PROBLEMS: Record<string, string> = {
  ENOENT: 'File not found',
  EACCES: 'Permission denied',
  EPERM: 'Permission denied',
  ENOTDIR: 'Invalid path',
}

async function validateFile(filePath: string): Promise<Stats> {
  let stats: Stats
  try {
    stats = await stat(filePath)
  } catch (error) {
    const { code = 'unknown error' } = error as NodeJS.ErrnoException
    const known = PROBLEMS[code]
    throw new Error(known ? `${known}: ${filePath}` : `Cannot access file: ${filePath} (${code})`, {
      cause: error,
    })
  }
  if (!stats.isFile()) throw new Error('Path is not a file')
  if (path.extname(filePath).toLowerCase() !== '.zip') throw new Error('Only ZIP files are supported')
  if (stats.size > LAN_TRANSFER_MAX_FILE_SIZE) throw new Error('File too large. Maximum size is 500 MB')
  return stats
}

/** Looks at the file before anything is said of it. */
export async function describeFile(filePath: string): Promise<FileStart> {
  const { size } = await validateFile(filePath)
  return {
    type: 'file_start',
    transferId: randomUUID(),
    fileName: path.basename(filePath),
    fileSize: size,
    mimeType: 'application/zip',
    checksum: await hash(filePath),
    totalChunks: Math.ceil(size / LAN_TRANSFER_CHUNK_SIZE),
    chunkSize: LAN_TRANSFER_CHUNK_SIZE,
  }
}

type Progress = Extract<LanTransferEvent, { type: 'file_transfer_progress' }>

/** Answers what the receiver says at the end, good or bad. */
export async function sendFile(
  connection: LanConnection,
  filePath: string,
  start: FileStart,
  signal: AbortSignal,
  onProgress: (progress: Omit<Progress, 'timestamp'>) => void,
): Promise<LanFileComplete> {
  const { transferId, fileName, fileSize, totalChunks, chunkSize } = start
  const accepted = connection.waitFor('file_start_ack', { transferId, timeoutMs: START_TIMEOUT_MS, signal })
  connection.send(start)
  const answer = await accepted
  if (answer.accepted !== true) throw new Error(textOf(answer.message) ?? 'Transfer rejected by receiver')

  const startedAt = Date.now()
  let bytesSent = 0
  let chunkIndex = 0
  for await (const piece of inChunks(filePath, chunkSize)) {
    await connection.sendChunk(transferId, chunkIndex, piece, signal)
    bytesSent += piece.length
    const seconds = (Date.now() - startedAt) / 1000
    onProgress({
      type: 'file_transfer_progress',
      transferId,
      fileName,
      bytesSent,
      totalBytes: fileSize,
      chunkIndex,
      totalChunks,
      progress: Math.round((bytesSent / fileSize) * 10_000) / 100,
      speed: seconds > 0 ? bytesSent / seconds : 0,
    })
    chunkIndex += 1
  }
  const completed = connection.waitFor('file_complete', {
    transferId,
    timeoutMs: COMPLETE_TIMEOUT_MS,
    signal,
  })
  connection.send({ type: 'file_end', transferId })
  const { success, filePath: place, error } = await completed
  return {
    type: 'file_complete',
    transferId,
    success: success === true,
    filePath: textOf(place),
    error: textOf(error),
  }
}

/** All of the same size but the last, which streams don't promise. */
async function* inChunks(file: string, size: number): AsyncGenerator<Buffer> {
  let rest: Buffer = Buffer.alloc(0)
  for await (const piece of createReadStream(file, { highWaterMark: size }) as AsyncIterable<Buffer>) {
    rest = rest.length > 0 ? Buffer.concat([rest, piece]) : piece
    while (rest.length >= size) {
      yield rest.subarray(0, size)
      rest = rest.subarray(size)
    }
  }
  if (rest.length > 0) yield rest
}
