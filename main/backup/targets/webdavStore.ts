import { stat } from 'node:fs/promises'

import { backupErrorCodes } from '@shared/ipc/backup'
import { IpcError } from '@shared/ipc/IpcError'

import { loggerService } from '../../core/logger'
import { assertPlainName, UNFINISHED_ENDING } from '../archiveNames'
import { type BackupStore, listArchives } from './BackupStore'
import { askRemote, readXml, refusal, type RemoteAnswer, type RemoteRequest } from './remoteRequest'

const logger = loggerService.withContext('BackupManager')

/** Another address is for trying it out. */
export const NUTSTORE_HOST = process.env.NUTSTORE_HOST ?? 'https://dav.jianguoyun.com/dav'

interface WebdavSettings {
  /** The address of the server, with or without a path. */
  host: string
  user: string
  pass: string
  path: string
  /** Tests are less patient. */
  idleMs?: number
}

export interface WebdavEntry {
  /** Without what the address of the server has before it. */
  filename: string
  basename: string
  lastmod: string
  size: number
  type: 'directory' | 'file'
}

const LIST_PROPERTIES =
  '<?xml version="1.0" encoding="utf-8"?><propfind xmlns="DAV:"><prop><displayname/><resourcetype/><getlastmodified/><getcontentlength/><getcontenttype/></prop></propfind>'

export class WebdavClient {
  private readonly base: URL

  constructor(private readonly settings: WebdavSettings) {
    const { host } = settings
    this.base = new URL(host.includes('://') ? host : `https://${host}`)
    if (!this.base.pathname.endsWith('/')) this.base.pathname += '/'
  }

  /** `place` is relative to the address of the server. */
  urlOf(place: string): URL {
    const segments = place.split('/').filter((segment) => segment !== '')
    if (segments.some((segment) => segment === '..' || segment === '.')) {
      throw new Error('Invalid file path: path traversal detected')
    }
    return new URL(segments.map(encodeURIComponent).join('/'), this.base)
  }

  ask(method: string, url: URL, options: Partial<RemoteRequest> = {}): Promise<RemoteAnswer> {
    const { user, pass, idleMs } = this.settings
    const authorization = `Basic ${Buffer.from(`${user}:${pass}`).toString('base64')}`
    const headers = { authorization, ...options.headers }
    return askRemote({ method, url, idleMs, password: pass, ...options, headers })
  }

  /** What lies directly in a folder, page after page. One that isn't made yet may count as an empty one. */
  async list(folder: string, signal?: AbortSignal, { mayBeMissing = false } = {}): Promise<WebdavEntry[]> {
    const entries: WebdavEntry[] = []
    let next: URL | undefined = this.urlOf(folder)
    const first = next.origin
    if (!next.pathname.endsWith('/')) next.pathname += '/'
    while (next) {
      const answer: RemoteAnswer = await this.find(next, '1', signal)
      // Where the server's own address is unknown as well, it is wrong.
      if (answer.status === 404 && mayBeMissing && (await this.find(this.base, '0', signal)).status !== 404)
        return []
      if (answer.status !== 207) throw refusal('The folder can not be listed', answer)
      const responses = (await readXml(answer.text)).all('response')
      // The first is the folder itself.
      for (const response of responses.slice(1)) {
        const place = decodeURIComponent(new URL(response.text('href') ?? '', this.base).pathname)
        const filename = `/${place.slice(decodeURIComponent(this.base.pathname).length).replace(/\/$/, '')}`
        entries.push({
          filename,
          basename: filename.split('/').at(-1)!,
          lastmod: response.text('getlastmodified') ?? '',
          size: Number.parseInt(response.text('getcontentlength') ?? '0', 10) || 0,
          type: response.all('collection').length > 0 ? 'directory' : 'file',
        })
      }
      const link = /<([^>]+)>\s*;\s*rel="?next"?/i.exec([answer.headers.link].flat().join(','))?.[1]
      next = link ? new URL(link, next) : undefined
      // It would get the password.
      if (next && next.origin !== first)
        throw new Error('The server names another one for the rest of the list')
    }
    return entries
  }

  private find(url: URL, depth: '0' | '1', signal?: AbortSignal): Promise<RemoteAnswer> {
    const headers = { depth, 'content-type': 'application/xml' }
    return this.ask('PROPFIND', url, { body: LIST_PROPERTIES, headers, signal })
  }

  async makeFolder(folder: string, signal?: AbortSignal): Promise<void> {
    const segments = folder.split('/').filter((segment) => segment !== '')
    for (let depth = 1; depth <= segments.length; depth += 1) {
      const url = this.urlOf(segments.slice(0, depth).join('/'))
      url.pathname += '/'
      // 405: it is there. Others may be above the folder that the user may write to, and the upload tells.
      await this.ask('MKCOL', url, { signal })
    }
  }
}

/** An archive has its name only when the server has all of it. */
export function webdavStore(settings: WebdavSettings): BackupStore {
  const client = new WebdavClient(settings)
  const folder = settings.path
  const urlOf = (fileName: string) => client.urlOf(`${folder}/${assertPlainName(fileName)}`)
  const list = async (signal?: AbortSignal) => {
    const entries = await client.list(folder, signal, { mayBeMissing: true })
    return entries.flatMap(({ type, basename, lastmod, size }) =>
      type === 'file' ? { fileName: basename, modifiedTime: lastmod, size } : [],
    )
  }
  const assertStored = async (fileName: string, size: number, signal?: AbortSignal) => {
    const stored = (await list(signal)).find((file) => file.fileName === fileName)
    if (stored?.size === size) return
    const found = stored ? `${stored.size} bytes` : 'nothing'
    throw new IpcError(
      backupErrorCodes.INCOMPLETE,
      `The server took the backup but has ${found} of its ${size} bytes`,
    )
  }

  const upload = async (archive: string, fileName: string, signal?: AbortSignal) => {
    const { size } = await stat(archive)
    const body = { file: archive, start: 0, length: size }
    const sent = await client.ask('PUT', urlOf(fileName), { body, signal })
    if (sent.status >= 300) throw refusal('The backup was not taken', sent)
    await assertStored(fileName, size, signal)
  }
  const move = async (from: string, to: string, signal?: AbortSignal): Promise<RemoteAnswer> => {
    const { href, pathname } = urlOf(to)
    const ask = (destination: string) =>
      client.ask('MOVE', urlOf(from), { headers: { destination, overwrite: 'T' }, signal })
    const moved = await ask(href)
    // Behind a proxy a server doesn't know its own address, and takes it for another server's.
    return moved.status < 300 ? moved : ask(pathname)
  }
  const discard = (fileName: string) =>
    client
      .ask('DELETE', urlOf(fileName), { signal: AbortSignal.timeout(10_000) })
      .catch((failure) => logger.debug('The unfinished upload stays on the server', failure))

  return {
    async add(archive, fileName, signal) {
      let name = fileName
      let stored = fileName + UNFINISHED_ENDING
      await client.makeFolder(folder, signal)
      try {
        await upload(archive, stored, signal)
        const moved = await move(stored, fileName, signal)
        if (moved.status < 300) await assertStored(fileName, (await stat(archive)).size, signal)
        else {
          logger.info('The server renames nothing, so the backup is sent under its name', moved.status)
          await discard(stored)
          const isTaken = (await list(signal)).some((file) => file.fileName === fileName)
          // Over the old one, an upload that breaks off would cost both.
          if (isTaken) name = fileName.replace(/(?=\.\w+$|$)/, '-2')
          stored = name
          await upload(archive, stored, signal)
          if (isTaken) await discard(fileName)
        }
      } catch (error) {
        // No list shows it, and the next try under another name would leave one more.
        await discard(stored)
        throw error
      }
      return name
    },
    list: async (signal) => listArchives(await list(signal)),
    async remove(fileName, signal) {
      const answer = await client.ask('DELETE', urlOf(fileName), { signal })
      if (answer.status >= 300)
        throw refusal('The backup was not deleted', answer, backupErrorCodes.NOT_FOUND)
    },
    async fetch(fileName, target, signal) {
      const answer = await client.ask('GET', urlOf(fileName), { target, signal })
      if (answer.status >= 300)
        throw refusal('The backup can not be read', answer, backupErrorCodes.NOT_FOUND)
    },
  }
}
