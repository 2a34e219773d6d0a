import { createHash, createHmac } from 'node:crypto'
import { stat } from 'node:fs/promises'

import { hash } from '../../core/atomicFiles/contentHash'
import { loggerService } from '../../core/logger'
import { ARCHIVE_ENDING, assertPlainName } from '../archiveNames'
import { type BackupStore, newestFirst } from './BackupStore'
import { askRemote, readXml, refusal, type RemoteAnswer, type RemoteRequest } from './remoteRequest'

const logger = loggerService.withContext('BackupManager')

export interface S3Settings {
  endpoint: string
  region: string
  bucket: string
  accessKeyId: string
  secretAccessKey: string
  /** What all keys begin with. */
  root: string
  idleMs?: number
}

/** These want the bucket in the name of the host; all others take it in the path. */
const VIRTUAL_HOST_SUFFIXES = ['.aliyuncs.com', '.myqcloud.com', '.volces.com']

export function s3Store(settings: S3Settings): BackupStore {
  const client = new S3Client(settings)
  const prefix = settings.root.replace(/^\/+|\/+$/g, '')
  const keyOf = (fileName: string) => (prefix ? `${prefix}/` : '') + assertPlainName(fileName)

  const list = async (signal?: AbortSignal) => {
    const files = []
    for (let token: string | undefined = ''; token !== undefined;) {
      const query: Record<string, string> = { 'list-type': '2', prefix: prefix ? `${prefix}/` : '' }
      if (token) query['continuation-token'] = token
      const answer = await client.ask('GET', '', { query, signal })
      if (answer.status !== 200) throw refusal('The backups can not be listed', answer)
      const result = await readXml(answer.text)
      for (const item of result.all('Contents')) {
        const fileName = (item.text('Key') ?? '').slice(prefix ? prefix.length + 1 : 0)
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
      const [{ size }, contentHash] = await Promise.all([stat(archive), hash(archive)])
      const answer = await client.ask('PUT', keyOf(fileName), {
        body: { file: archive },
        contentHash,
        signal,
      })
      if (answer.status !== 200) throw refusal('The backup was not taken', answer)
      const stored = (await list(signal)).find((file) => file.fileName === fileName)
      if (stored?.size === size) return fileName
      if (stored) {
        await client
          .ask('DELETE', keyOf(fileName), { signal })
          .catch((error) => logger.warn('A broken backup stays on the server', { fileName }, error))
      }
      throw new Error(`The server took the backup but has ${stored?.size ?? 0} of its ${size} bytes`)
    },
    list: async (signal) =>
      newestFirst((await list(signal)).filter(({ fileName }) => fileName.endsWith(ARCHIVE_ENDING))),
    async remove(fileName, signal) {
      const answer = await client.ask('DELETE', keyOf(fileName), { signal })
      if (answer.status >= 300) throw refusal('The backup was not deleted', answer)
    },
    async fetch(fileName, target, signal) {
      const answer = await client.ask('GET', keyOf(fileName), { target, signal })
      if (answer.status !== 200) throw refusal('The backup can not be read', answer)
    },
  }
}

// ---- signed requests ------------------------------------------------------------------------------------------

interface S3Request extends Pick<RemoteRequest, 'body' | 'target' | 'signal'> {
  query?: Record<string, string>
  /** The server refuses a body that is another one. */
  contentHash?: string
}

class S3Client {
  private readonly base: URL

  constructor(private readonly settings: S3Settings) {
    const { endpoint, bucket } = settings
    this.base = new URL(/^https?:/i.test(endpoint) ? endpoint : `https://${endpoint}`)
    const isVirtual = VIRTUAL_HOST_SUFFIXES.some((suffix) => this.base.hostname.endsWith(suffix))
    const isNamed = this.base.hostname.startsWith(`${bucket}.`)
    if (isVirtual && !isNamed) this.base.hostname = `${bucket}.${this.base.hostname}`
    const folder = this.base.pathname.replace(/\/+$/, '')
    this.base.pathname = isVirtual ? `${folder}/` : `${folder}/${encode(bucket)}/`
  }

  ask(method: string, key: string, request: S3Request): Promise<RemoteAnswer> {
    const { query = {}, contentHash = EMPTY_HASH, ...rest } = request
    const path = this.base.pathname + key.split('/').map(encode).join('/')
    const search = Object.entries(query)
      .map(([name, value]) => `${encode(name)}=${encode(value)}`)
      .toSorted()
      .join('&')
    const url = new URL(this.base)
    url.pathname = path
    url.search = search
    const headers = signRequest(this.settings, { method, host: this.base.host, path, search, contentHash })
    return askRemote({ method, url, headers, idleMs: this.settings.idleMs, ...rest })
  }
}

interface SignedRequest {
  method: string
  host: string
  /** Both encoded. */
  path: string
  search: string
  contentHash: string
}

/** The headers of a request with its signature (version 4). */
export function signRequest(
  { accessKeyId, secretAccessKey, region }: Pick<S3Settings, 'accessKeyId' | 'secretAccessKey' | 'region'>,
  { method, host, path, search, contentHash }: SignedRequest,
  now = new Date(),
): Record<string, string> {
  const time = now.toISOString().replace(/[-:]|\.\d+/g, '')
  const day = time.slice(0, 8)
  const headers = { host, 'x-amz-content-sha256': contentHash, 'x-amz-date': time }
  const names = Object.keys(headers).join(';')
  const lines = Object.entries(headers).map(([name, value]) => `${name}:${value}\n`)
  const request = [method, path, search, lines.join(''), names, contentHash].join('\n')
  const place = region || 'us-east-1'
  const scope = `${day}/${place}/s3/aws4_request`
  const text = ['AWS4-HMAC-SHA256', time, scope, sha256(request)].join('\n')
  const secret: string | Buffer = `AWS4${secretAccessKey}`
  const key = [day, place, 's3', 'aws4_request'].reduce<string | Buffer>(hmac, secret)
  const signature = hmac(key, text).toString('hex')
  const credential = `${accessKeyId}/${scope}`
  return {
    ...headers,
    authorization: `AWS4-HMAC-SHA256 Credential=${credential},SignedHeaders=${names},Signature=${signature}`,
  }
}

const sha256 = (text: string): string => createHash('sha256').update(text).digest('hex')
const EMPTY_HASH = sha256('')
const hmac = (key: string | Buffer, text: string): Buffer => createHmac('sha256', key).update(text).digest()

/** As signatures want it: more than `encodeURIComponent` takes. */
const encode = (text: string): string =>
  encodeURIComponent(text).replace(/[!'()*]/g, (sign) => `%${sign.charCodeAt(0).toString(16).toUpperCase()}`)
