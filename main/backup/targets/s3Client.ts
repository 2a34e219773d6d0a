import { createHash, createHmac } from 'node:crypto'
import { createReadStream } from 'node:fs'

import { askRemote, type FilePart, type RemoteAnswer, type RemoteRequest } from './remoteRequest'

export interface S3Settings {
  endpoint: string
  region: string
  bucket: string
  accessKeyId: string
  secretAccessKey: string
  /** What all keys begin with. */
  root: string
  /** Tests are less patient, and have smaller archives. */
  idleMs?: number
  partBytes?: number
}

/** These want the bucket in the name of the host; all others take it in the path. */
const VIRTUAL_HOST_SUFFIXES = ['.aliyuncs.com', '.myqcloud.com', '.volces.com']

interface S3Request extends Pick<RemoteRequest, 'body' | 'target' | 'signal'> {
  query?: Record<string, string>
  /** The server refuses a body that is another one. */
  contentHash?: string
}

/** Whether the server behind an address is the bucket itself. Stores are made anew all the time, and this stays true. */
const areBuckets = new Map<string, boolean>()

export class S3Client {
  private readonly base: URL
  /** Where a server is found that is the bucket itself; nothing in its name tells. */
  private readonly bareBase: URL

  constructor(private readonly settings: S3Settings) {
    const { endpoint, bucket } = settings
    this.base = new URL(/^https?:/i.test(endpoint) ? endpoint : `https://${endpoint}`)
    const isVirtual = VIRTUAL_HOST_SUFFIXES.some((suffix) => this.base.hostname.endsWith(suffix))
    const isNamed = this.base.hostname.startsWith(`${bucket}.`)
    if (isVirtual && !isNamed) this.base.hostname = `${bucket}.${this.base.hostname}`
    const folder = this.base.pathname.replace(/\/+$/, '')
    this.bareBase = new URL(this.base)
    this.bareBase.pathname = `${folder}/`
    this.base.pathname = isVirtual ? `${folder}/` : `${folder}/${encode(bucket)}/`
  }

  async ask(method: string, key: string, request: S3Request): Promise<RemoteAnswer> {
    const isBucket = await this.isBucket(request.signal)
    return this.askAt(isBucket ? this.bareBase : this.base, method, key, request)
  }

  /** Then the name of the bucket is taken for that of an object, and no list can end in "no such object". */
  private async isBucket(signal?: AbortSignal): Promise<boolean> {
    const { href } = this.base
    const known = areBuckets.get(href)
    if (known !== undefined || href === this.bareBase.href) return known ?? false
    const query = { 'list-type': '2', 'max-keys': '1' }
    const { status, text } = await this.askAt(this.base, 'GET', '', { query, signal })
    const isBucket = status === 404 && text.includes('NoSuchKey')
    if (isBucket || status === 200) areBuckets.set(href, isBucket)
    return isBucket
  }

  private askAt(base: URL, method: string, key: string, request: S3Request): Promise<RemoteAnswer> {
    const { query = {}, contentHash = EMPTY_HASH, ...rest } = request
    const path = base.pathname + key.split('/').map(encode).join('/')
    const search = Object.entries(query)
      .map(([name, value]) => `${encode(name)}=${encode(value)}`)
      .toSorted()
      .join('&')
    const url = new URL(base)
    url.pathname = path
    url.search = search
    const headers = signRequest(this.settings, { method, host: base.host, path, search, contentHash })
    const { idleMs, secretAccessKey: password } = this.settings
    return askRemote({ method, url, headers, idleMs, password, ...rest })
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

export async function hashPart({ file, start, length }: FilePart): Promise<string> {
  const hash = createHash('sha256')
  const range = { start, end: start + length - 1, highWaterMark: 256 * 1024 }
  for await (const piece of createReadStream(file, range)) hash.update(piece as Buffer)
  return hash.digest('hex')
}

export const sha256 = (text: string): string => createHash('sha256').update(text).digest('hex')
const EMPTY_HASH = sha256('')
const hmac = (key: string | Buffer, text: string): Buffer => createHmac('sha256', key).update(text).digest()

/** As signatures want it: more than `encodeURIComponent` takes. */
const encode = (text: string): string =>
  encodeURIComponent(text).replace(/[!'()*]/g, (sign) => `%${sign.charCodeAt(0).toString(16).toUpperCase()}`)
