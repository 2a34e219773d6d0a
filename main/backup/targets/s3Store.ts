import { stat } from 'node:fs/promises'

import { backupErrorCodes } from '@shared/ipc/backup'
import { IpcError } from '@shared/ipc/IpcError'

import { loggerService } from '../../core/logger'
import { assertPlainName } from '../archiveNames'
import { type BackupStore, listArchives } from './BackupStore'
import { readXml, refusal } from './remoteRequest'
import { hashPart, S3Client, type S3Settings } from './s3Client'
import { PART_BYTES, removeLeftParts, sendInParts } from './s3Parts'

const logger = loggerService.withContext('BackupManager')

export function s3Store(settings: S3Settings): BackupStore {
  const client = new S3Client(settings)
  const root = settings.root.replace(/^\/+|\/+$/g, '')
  const folder = root && `${root}/`
  const keyOf = (fileName: string) => folder + assertPlainName(fileName)

  const list = async (signal?: AbortSignal) => {
    const files = []
    for (let token: string | undefined = ''; token !== undefined;) {
      const query: Record<string, string> = { 'list-type': '2', prefix: folder }
      if (token) query['continuation-token'] = token
      const answer = await client.ask('GET', '', { query, signal })
      if (answer.status !== 200) throw refusal('The backups can not be listed', answer)
      const result = await readXml(answer.text)
      for (const item of result.all('Contents')) {
        const fileName = (item.text('Key') ?? '').slice(folder.length)
        if (fileName.includes('/')) continue
        files.push({
          fileName,
          modifiedTime: item.text('LastModified') ?? '',
          size: Number(item.text('Size')),
        })
      }
      token = result.text('NextContinuationToken') || undefined
    }
    return files
  }

  return {
    /** Storage of this kind shows an object only when it has all of it. */
    async add(archive, fileName, signal) {
      const { size } = await stat(archive)
      const { partBytes = PART_BYTES } = settings
      if (size > partBytes) {
        await removeLeftParts(client, folder, signal)
        await sendInParts(client, keyOf(fileName), { file: archive, size, partBytes, signal })
      } else {
        const body = { file: archive, start: 0, length: size }
        const answer = await client.ask('PUT', keyOf(fileName), {
          body,
          contentHash: await hashPart(body),
          signal,
        })
        if (answer.status !== 200) throw refusal('The backup was not taken', answer)
      }
      const stored = (await list(signal)).find((file) => file.fileName === fileName)
      if (stored?.size === size) return fileName
      if (stored) {
        await client
          .ask('DELETE', keyOf(fileName), { signal })
          .catch((error) => logger.warn('A broken backup stays on the server', { fileName }, error))
      }
      throw new IpcError(
        backupErrorCodes.INCOMPLETE,
        `The server took the backup but has ${stored?.size ?? 0} of its ${size} bytes`,
      )
    },
    list: async (signal) => listArchives(await list(signal)),
    async remove(fileName, signal) {
      const answer = await client.ask('DELETE', keyOf(fileName), { signal })
      if (answer.status >= 300)
        throw refusal('The backup was not deleted', answer, backupErrorCodes.NOT_FOUND)
    },
    async fetch(fileName, target, signal) {
      const answer = await client.ask('GET', keyOf(fileName), { target, signal })
      if (answer.status !== 200)
        throw refusal('The backup can not be read', answer, backupErrorCodes.NOT_FOUND)
    },
  }
}
