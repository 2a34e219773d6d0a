import { createHash } from 'node:crypto'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import os from 'node:os'
import path from 'node:path'
import { buffer } from 'node:stream/consumers'

import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'

import { backupErrorCodes } from '@shared/ipc/backup'

import { bootConfigService } from '../../core/bootConfig'
import { getDeviceType, getHostname } from '../../services/app/deviceInfo'
import { createBackupFileName } from '../archiveNames'
import { cleanupOldBackups } from '../BackupManager'
import type { BackupStore } from './BackupStore'
import { signRequest } from './s3Client'
import { s3Store } from './s3Store'
import { WebdavClient, webdavStore } from './webdavStore'

/** How a server may treat what it is given. */
type Manner =
  | 'honest'
  | 'unsteady'
  | 'stalled'
  | 'full'
  | 'refusing'
  | 'forgetful'
  | 'shortening'
  | 'proxied'
  | 'immovable'

let manner: Manner
/** By path. */
let files: Map<string, Buffer>
/** Parts of files that are not there yet, by upload and number. */
let uploads: Map<string, Map<number, Buffer>>
/** Of the WebDAV server. */
let folders: Set<string>
let requests: string[]
/** The address of the S3 server names the bucket already. */
let isBucket: boolean
let folder: string
let archive: string
let address: string

const server = createServer((request, response) => void serve(request, response))
const CONTENT = Buffer.alloc(300_000, 'backup')
const PASSWORD = 'pass-4711'

beforeEach(async () => {
  manner = 'honest'
  files = new Map()
  uploads = new Map()
  folders = new Set(['/', '/dav/'])
  requests = []
  isBucket = false
  folder = mkdtempSync(path.join(os.tmpdir(), 'vorelith-targets-'))
  bootConfigService.useFile(path.join(folder, 'boot-config.json'))
  archive = path.join(folder, 'archive')
  writeFileSync(archive, CONTENT)
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
})
afterEach(async () => {
  server.closeAllConnections()
  await new Promise((resolve) => server.close(resolve))
  rmSync(folder, { recursive: true, force: true })
})

async function serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
  const url = new URL(request.url!, address)
  const place = decodeURIComponent(url.pathname)
  requests.push(`${request.method} ${place}`)
  const end = (status: number, body: string | Buffer = '') => response.writeHead(status).end(body)
  const { authorization = '', 'x-amz-content-sha256': sum } = request.headers
  const isSigned =
    authorization === `Basic ${btoa(`user:${PASSWORD}`)}` ||
    authorization.startsWith('AWS4-HMAC-SHA256 Credential=user')
  if (authorization.startsWith('AWS4') && !isSigned)
    return void end(403, '<Error><Code>InvalidAccessKeyId</Code><Message>Unknown key</Message></Error>')
  if (manner === 'refusing' || !isSigned)
    return void end(
      403,
      `<Error><Message>Go away, user:${PASSWORD}, from https://x.test?sig=abc</Message></Error>`,
    )
  if (place.startsWith('/missing/')) return void end(404, '<Error><Code>NoSuchBucket</Code></Error>')
  if (isBucket && place.startsWith('/bucket')) return void end(404, '<Error><Code>NoSuchKey</Code></Error>')
  const uploadId = url.searchParams.get('uploadId')
  if (url.searchParams.has('uploads')) {
    if (request.method === 'GET') return void end(200, '<ListMultipartUploadsResult/>')
    const id = `upload & ${uploads.size}`
    uploads.set(id, new Map())
    return void end(200, `<Result><UploadId>${id.replace('&', '&amp;')}</UploadId></Result>`)
  }
  if (uploadId && request.method === 'DELETE') return void end(uploads.delete(uploadId) ? 204 : 404)
  if (uploadId && request.method === 'POST') {
    const named = [...(await buffer(request)).toString().matchAll(/<PartNumber>(\d+)<.*?"(\w+)"/g)]
    const parts = named.map(([, number, tag]) => {
      const part = uploads.get(uploadId)!.get(Number(number))!
      expect(tag).toBe(sumOf(part))
      return part
    })
    uploads.delete(uploadId)
    if (manner === 'full') return void end(200, '<Error><Message>507 in the end</Message></Error>')
    if (manner !== 'forgetful') files.set(place, Buffer.concat(parts))
    return void end(200, '<CompleteMultipartUploadResult/>')
  }
  if (request.method === 'PUT') {
    if (manner === 'stalled') return void request.pause()
    const body = await buffer(request)
    if (sum && sum !== sumOf(body)) return void end(400)
    if (uploadId) {
      const number = Number(url.searchParams.get('partNumber'))
      if (manner === 'unsteady' && number === 2) {
        manner = 'honest'
        return void end(503)
      }
      uploads.get(uploadId)!.set(number, manner === 'shortening' ? body.subarray(0, 1000) : body)
      return void response.writeHead(200, { etag: `"${sumOf(uploads.get(uploadId)!.get(number)!)}"` }).end()
    }
    if (manner === 'full') return void end(507)
    if (manner !== 'forgetful') files.set(place, manner === 'shortening' ? body.subarray(0, 1000) : body)
    return void end(isBucket || url.pathname.startsWith('/bucket') ? 200 : 201)
  }
  if (request.method === 'MOVE') {
    const destination = request.headers.destination as string
    // Behind a proxy it knows itself by another address.
    if (manner === 'immovable' || (manner === 'proxied' && destination.includes('://'))) return void end(502)
    files.set(decodeURIComponent(new URL(destination, address).pathname), files.get(place)!)
    files.delete(place)
    return void end(201)
  }
  if (request.method === 'DELETE') return void end(files.delete(place) ? 204 : 404)
  if (request.method === 'MKCOL') {
    if (folders.has(place)) return void end(405)
    folders.add(place)
    return void end(201)
  }
  if (request.method === 'PROPFIND' && !folders.has(place)) return void end(404)
  const listed = [...files].filter(([name]) => name.startsWith(place))
  if (request.method === 'PROPFIND') {
    const items = [[place, Buffer.alloc(0)] as const, ...listed].map(
      ([name, { length }]) =>
        `<d:response><d:href>${encodeURI(name)}</d:href><d:propstat><d:prop><d:resourcetype>${name === place ? '<d:collection/>' : ''}</d:resourcetype>
        <d:getlastmodified>Thu, 01 Jan 2026 00:00:00 GMT</d:getlastmodified><d:getcontentlength>${length}</d:getcontentlength></d:prop></d:propstat></d:response>`,
    )
    return void end(
      207,
      `<?xml version="1.0"?><d:multistatus xmlns:d="DAV:">${items.join('')}</d:multistatus>`,
    )
  }
  if (url.searchParams.has('list-type')) {
    const items = listed.map(
      ([name, { length }]) =>
        `<Contents><Key>${name.replace(/^\/(?:bucket\/)?/, '')}</Key><LastModified>2026-01-01T00:00:00Z</LastModified><Size>${length}</Size></Contents>`,
    )
    return void end(200, `<ListBucketResult>${items.join('')}</ListBucketResult>`)
  }
  const file = files.get(place)
  end(file ? 200 : 404, file)
}

const sumOf = (bytes: Buffer): string => createHash('sha256').update(bytes).digest('hex')

const openS3 = (partBytes?: number, { accessKeyId = 'user', bucket = 'bucket' } = {}): BackupStore =>
  s3Store({
    endpoint: address,
    region: '',
    bucket,
    accessKeyId,
    secretAccessKey: PASSWORD,
    root: 'my backups',
    idleMs: 300,
    partBytes,
  })

const stores: { kind: string; open(): BackupStore }[] = [
  {
    kind: 'WebDAV',
    open: () =>
      webdavStore({ host: `${address}/dav`, user: 'user', pass: PASSWORD, path: '/my backups', idleMs: 300 }),
  },
  { kind: 'S3', open: openS3 },
  { kind: 'S3 (in parts)', open: () => openS3(130_000) },
]

describe.each(stores)('a $kind server', ({ open }) => {
  it('keeps a backup, lists it, gives it back and deletes it', async () => {
    const store = open()
    await store.add(archive, 'ä b.zip')
    expect(await store.list()).toEqual([
      { fileName: 'ä b.zip', modifiedTime: expect.stringContaining('2026'), size: CONTENT.length },
    ])
    const back = path.join(folder, 'back')
    await store.fetch('ä b.zip', back)
    expect(readFileSync(back).equals(CONTENT)).toBe(true)
    await store.remove('ä b.zip')
    expect(await store.list()).toEqual([])
    await expect(store.fetch('ä b.zip', back)).rejects.toThrow('404')
    await expect(store.remove('../other/b.zip')).rejects.toThrow('path traversal')
  })

  it.each<{ how: Manner; reason: string }>([
    { how: 'stalled', reason: 'does not answer any more' },
    { how: 'full', reason: '507' },
    { how: 'refusing', reason: '(Go away, user:***, from https://x.test?sig=***)' },
    { how: 'forgetful', reason: 'The server took the backup but has' },
    { how: 'shortening', reason: 'The server took the backup but has' },
  ])('that is $how ends the backup with its reason, and older ones remain', async ({ how, reason }) => {
    const store = open()
    await store.add(archive, 'older.zip')
    manner = how
    await expect(store.add(archive, 'new.zip')).rejects.toThrow(reason)
    manner = 'honest'
    expect((await store.list()).map(({ fileName }) => fileName)).toEqual(['older.zip'])
    expect(uploads).toEqual(new Map())
  })

  it('loses only old backups of this computer to "keep two"', async () => {
    const store = open()
    const own = (time: string) => `zentri-studio.${time}.${getHostname()}.${getDeviceType()}.zip`
    const others = [own('20260101000000.office'), own('my.20260101000000'), 'typed.zip']
    for (const time of ['20260101000000', '20260102000000', '20260103000000'])
      await store.add(archive, own(time))
    for (const name of others) await store.add(archive, name)
    expect(await cleanupOldBackups(store, own('20260103000000'), 2)).toBeNull()
    const names = (await store.list()).map(({ fileName }) => fileName)
    expect(new Set(names)).toEqual(new Set([own('20260102000000'), own('20260103000000'), ...others]))
  })

  it('keeps the newer backups of moved data, however many an old copy of them makes', async () => {
    const store = open()
    const atHome = createBackupFileName()
    await store.add(archive, atHome)
    bootConfigService.set('app.user_data_path', { '/opt/vorelith': path.join(folder, 'unplugged') })
    vi.useFakeTimers({ toFake: ['Date'] })
    const copies = []
    for (let day = 1; day <= 3; day += 1) {
      vi.setSystemTime(Date.now() + 86_400_000)
      copies.unshift(createBackupFileName())
      await store.add(archive, copies[0]!)
      expect(await cleanupOldBackups(store, copies[0]!, 2)).toBeNull()
    }
    vi.useRealTimers()
    bootConfigService.set('app.user_data_path', {})
    bootConfigService.flush()
    const names = (await store.list()).map(({ fileName }) => fileName)
    expect(new Set(names)).toEqual(new Set([atHome, copies[0], copies[1]]))
  })
})

it('leaves out the bucket where the S3 address names it already, and asks about that once', async () => {
  isBucket = true
  await openS3().add(archive, 'a.zip')
  expect([...files.keys()]).toEqual(['/my backups/a.zip'])
  expect((await openS3().list()).map(({ fileName }) => fileName)).toEqual(['a.zip'])
  expect(requests.filter((request) => request.includes('/bucket'))).toHaveLength(1)
})

it('sends one part again when that alone has failed', async () => {
  manner = 'unsteady'
  const store = openS3(130_000)
  await store.add(archive, 'large.zip')
  expect(requests.filter((request) => request.startsWith('PUT'))).toHaveLength(4)
  await store.fetch('large.zip', path.join(folder, 'back'))
  expect(readFileSync(path.join(folder, 'back')).equals(CONTENT)).toBe(true)
})

it.each<{ how: Manner; uploaded: number }>([
  { how: 'proxied', uploaded: 1 },
  { how: 'immovable', uploaded: 2 },
])('leaves one backup on a WebDAV server that is $how', async ({ how, uploaded }) => {
  manner = how
  const store = stores[0]!.open()
  await store.add(archive, 'ä b.zip')
  expect([...files]).toEqual([['/dav/my backups/ä b.zip', CONTENT]])
  expect(requests.filter((request) => request.startsWith('PUT'))).toHaveLength(uploaded)
})

it('never sends a backup over an older one where a WebDAV server renames nothing', async () => {
  manner = 'immovable'
  const store = stores[0]!.open()
  await store.add(archive, 'a.zip')
  expect(await store.add(archive, 'a.zip')).toBe('a-2.zip')
  expect([...files.keys()]).toEqual(['/dav/my backups/a-2.zip'])
  expect(requests.filter((request) => request === 'PUT /dav/my backups/a.zip')).toHaveLength(1)
})

it('has no backups yet where their folder is still to be made, unless the address is wrong', async () => {
  const open = (host: string) => webdavStore({ host, user: 'user', pass: PASSWORD, path: '/my backups' })
  expect(await open(`${address}/dav`).list()).toEqual([])
  await expect(open(`${address}/typo`).list()).rejects.toMatchObject({ code: backupErrorCodes.WRONG_ADDRESS })
})

it.each([
  ['a.test/dav', 'https://a.test/dav/x'],
  ['http://a.test:5005', 'http://a.test:5005/x'],
  // Not a host called "davs", which would get the password.
  ['davs://a.test/dav', 'davs://a.test/dav/x'],
])('understands the address "%s"', (host, expected) => {
  expect(new WebdavClient({ host, user: '', pass: '', path: '' }).urlOf('x').href).toBe(expected)
})

it('follows the rest of a list only on the server that has the password', async () => {
  const client = new WebdavClient({ host: address, user: 'user', pass: PASSWORD, path: '/' })
  server.prependOnceListener('request', (_, response) =>
    response.setHeader('link', '<http://localhost:1/steal>; rel="next"'),
  )
  await expect(client.list('/')).rejects.toThrow('names another one')
  expect(requests).toHaveLength(1)
})

it('tells a wrong key of S3 from one that may not do something, and a wrong bucket from both', async () => {
  await expect(openS3(undefined, { accessKeyId: 'nobody' }).list()).rejects.toMatchObject({
    code: backupErrorCodes.WRONG_PASSWORD,
  })
  await expect(openS3(undefined, { bucket: 'missing' }).add(archive, 'a.zip')).rejects.toMatchObject({
    code: backupErrorCodes.NO_BUCKET,
  })
  manner = 'refusing'
  await expect(openS3().list()).rejects.not.toHaveProperty('code')
})

it('signs requests as the service documents it', () => {
  const keys = {
    accessKeyId: 'AKIAIOSFODNN7EXAMPLE',
    secretAccessKey: 'wJalrXUtnFEMI/K7MDENG/bPxRfiCYEXAMPLEKEY',
    region: 'us-east-1',
  }
  const { authorization } = signRequest(
    keys,
    {
      method: 'GET',
      host: 'examplebucket.s3.amazonaws.com',
      path: '/',
      search: 'max-keys=2&prefix=J',
      contentHash: 'e3b0c44298fc1c149afbf4c8996fb92427ae41e4649b934ca495991b7852b855',
    },
    new Date('2013-05-24T00:00:00Z'),
  )
  expect(authorization).toContain('34b48302e7b5fa45bde8084f4b7868a86f0a534bc59db6670ed5711ef69dc6f7')
})
