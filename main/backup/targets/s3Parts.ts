import { setTimeout as delay } from 'node:timers/promises'

import { loggerService } from '../../core/logger'
import { isOwnArchive } from '../archiveNames'
import { readXml, refusal } from './remoteRequest'
import { hashPart, type S3Client, sha256 } from './s3Client'

const logger = loggerService.withContext('BackupManager')

/** One request takes 5 GB at most, and what breaks off costs only its part. */
export const PART_BYTES = 64 * 2 ** 20
const MOST_PARTS = 10_000
const ATTEMPTS = 3
const DAY_MS = 24 * 60 * 60_000

interface SentFile {
  file: string
  size: number
  partBytes: number
  signal?: AbortSignal
}

/** Nothing is to be seen under the key before all parts are there. */
export async function sendInParts(
  client: S3Client,
  key: string,
  { file, size, partBytes, signal }: SentFile,
): Promise<void> {
  const begun = await client.ask('POST', key, { query: { uploads: '' }, signal })
  const uploadId = begun.status === 200 ? (await readXml(begun.text)).text('UploadId') : undefined
  if (!uploadId) throw refusal('The backup was not taken', begun)

  const sendPart = async (partNumber: number, start: number, length: number): Promise<string> => {
    const body = { file, start, length }
    const query = { partNumber: String(partNumber), uploadId }
    const answer = await client.ask('PUT', key, { query, body, contentHash: await hashPart(body), signal })
    const [tag] = [answer.headers.etag].flat()
    if (answer.status !== 200 || !tag) throw refusal('The backup was not taken', answer)
    return `<Part><PartNumber>${partNumber}</PartNumber><ETag>${tag.replace(/[&<>]/g, '')}</ETag></Part>`
  }
  try {
    const length = Math.max(partBytes, Math.ceil(size / MOST_PARTS))
    const parts: string[] = []
    for (let start = 0; start < size; start += length) {
      const isLast = start + length >= size
      const send = () => sendPart(parts.length + 1, start, isLast ? size - start : length)
      parts.push(await tryAgain(send, signal))
    }
    const body = `<CompleteMultipartUpload>${parts.join('')}</CompleteMultipartUpload>`
    const request = { query: { uploadId }, body, contentHash: sha256(body), signal }
    const ended = await client.ask('POST', key, request)
    // It begins its answer before it knows how it will end.
    if (ended.status !== 200 || /<Error\b/.test(ended.text))
      throw refusal('The backup could not be put together', ended)
  } catch (error) {
    await dropParts(client, key, uploadId)
    throw error
  }
}

/** One part of many may meet a bad moment. */
async function tryAgain<Result>(send: () => Promise<Result>, signal?: AbortSignal): Promise<Result> {
  for (let attempt = 1; ; attempt += 1) {
    try {
      return await send()
    } catch (error) {
      signal?.throwIfAborted()
      if (attempt === ATTEMPTS) throw error
      logger.warn('A part of the backup is sent again', { attempt }, error)
      await delay(attempt * 1000, undefined, { signal })
    }
  }
}

/** No list shows parts that were never put together, but they are paid for. */
async function dropParts(client: S3Client, key: string, uploadId: string): Promise<void> {
  try {
    await client.ask('DELETE', key, { query: { uploadId }, signal: AbortSignal.timeout(10_000) })
  } catch (error) {
    logger.warn('Parts of a backup stay on the server', { key }, error)
  }
}

/** What this computer has left when it ended in the middle. Some servers can't tell. */
export async function removeLeftParts(client: S3Client, folder: string, signal?: AbortSignal): Promise<void> {
  const answer = await client.ask('GET', '', { query: { uploads: '', prefix: folder }, signal })
  if (answer.status !== 200) return
  for (const upload of (await readXml(answer.text)).all('Upload')) {
    const [key = '', uploadId = '', begun = ''] = ['Key', 'UploadId', 'Initiated'].map(upload.text)
    const isOld = Date.now() - Date.parse(begun) > DAY_MS
    if (isOld && isOwnArchive(key.slice(folder.length))) await dropParts(client, key, uploadId)
  }
}
