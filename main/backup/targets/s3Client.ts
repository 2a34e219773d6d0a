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

export class S3Client {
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
