import { createReadStream, createWriteStream } from 'node:fs'
import { pipeline } from 'node:stream/promises'

import { KnownError } from '@shared/errors/failureKinds'
import { type BackupErrorCode, backupErrorCodes } from '@shared/ipc/backup'
import { IpcError } from '@shared/ipc/IpcError'
import { hideInAddresses } from '@shared/utils/addressSecrets'
import { hideSecrets } from '@shared/utils/hideSecrets'
import { hiderOf } from '@shared/utils/secretValues'

/** A server that says nothing and takes nothing for so long has stalled. */
const REMOTE_IDLE_TIMEOUT_MS = 120_000

export interface RemoteRequest {
  method: string
  url: URL
  headers?: Record<string, string>
  /** Text, or what is sent piece by piece of a file. */
  body?: string | FilePart
  /** The answer goes into this file. */
  target?: string
  signal?: AbortSignal
  idleMs?: number
  /** Servers repeat the password that they refuse. */
  password?: string
}

export interface FilePart {
  file: string
  start: number
  length: number
}

export interface RemoteAnswer {
  status: number
  headers: Record<string, string | string[] | undefined>
  text: string
  /** The first words of what a server says to a request that it refuses. */
  reason: string
}

/**
 * One request to a server of the user, as the proxy settings have it. It follows no redirection: that would take the
 * password along.
 */
export async function askRemote(options: RemoteRequest): Promise<RemoteAnswer> {
  const { method, url, body, target, signal, idleMs = REMOTE_IDLE_TIMEOUT_MS, password = '' } = options
  const { request } = await import('undici') // As large as a third of what the program loads at its start.
  const idle = new AbortController()
  const giveUp = () => idle.abort(new KnownError('too_slow', `${url.host} does not answer any more`))
  const timer = setTimeout(giveUp, idleMs)
  const headers = { ...options.headers }
  let content: string | ReturnType<typeof createReadStream> | undefined
  if (typeof body === 'object') {
    const { file, start, length } = body
    headers['content-length'] = String(length)
    const range = { start, end: start + length - 1, highWaterMark: 256 * 1024 }
    content = createReadStream(file, range).on('data', () => timer.refresh())
  } else content = body
  const signals = signal ? AbortSignal.any([signal, idle.signal]) : idle.signal
  try {
    const answer = await request(url, {
      method: method as 'GET',
      headers,
      body: content,
      signal: signals,
      headersTimeout: 0,
      bodyTimeout: 0,
    })
    answer.body.on('data', () => timer.refresh())
    let text = ''
    if (target && answer.statusCode < 300)
      await pipeline(answer.body, createWriteStream(target, { mode: 0o600 }))
    else text = await answer.body.text()
    return { status: answer.statusCode, headers: answer.headers, text, reason: reasonOf(text, password) }
  } catch (error) {
    throw signals.aborted ? signals.reason : error
  } finally {
    clearTimeout(timer)
    if (typeof content === 'object') content.destroy()
  }
}

function reasonOf(text: string, password: string): string {
  const reason = /<(?:\w+:)?message[^>]*>([^<]+)</i.exec(text)?.[1]?.trim() ?? ''
  return hideInAddresses(hideSecrets(hiderOf([password])(reason)))
}

const REFUSALS: Record<number, BackupErrorCode> = {
  401: backupErrorCodes.WRONG_PASSWORD,
  507: backupErrorCodes.SERVER_FULL,
}
/** S3 has one status for a wrong key and one that may not do something, and one for all that is missing. */
const S3_REFUSALS: Record<string, BackupErrorCode> = {
  SignatureDoesNotMatch: backupErrorCodes.WRONG_PASSWORD,
  InvalidAccessKeyId: backupErrorCodes.WRONG_PASSWORD,
  NoSuchBucket: backupErrorCodes.NO_BUCKET,
}

export function refusal(
  what: string,
  { status, reason, text }: RemoteAnswer,
  whenMissing: BackupErrorCode = backupErrorCodes.WRONG_ADDRESS,
): Error {
  const message = `${what}: the server answered ${status}${reason ? ` (${reason})` : ''}`
  const said = S3_REFUSALS[/<Code>(\w+)</.exec(text)?.[1] ?? '']
  const code = said ?? (status === 404 ? whenMissing : REFUSALS[status])
  if (code) return new IpcError(code, message)
  // S3 may fail after it has begun to agree.
  if (status >= 500 || (status < 300 && reason)) return new KnownError('server', message)
  // Something answers there, but knows nothing of files.
  if (status < 300 || status === 405) return new KnownError('web_page', message)
  if (status < 400) return new IpcError(backupErrorCodes.WRONG_ADDRESS, message)
  return status === 403 ? new KnownError('file_refused', message) : new Error(message)
}

interface XmlElement {
  /** The content of the first element of this name below, whatever its prefix. */
  text(name: string): string | undefined
  all(name: string): XmlElement[]
}

export async function readXml(source: string): Promise<XmlElement> {
  const { DOMParser } = await import('linkedom')
  const root = new DOMParser().parseFromString(source, 'text/xml')
  const wrap = (node: Pick<Element, 'querySelectorAll'>): XmlElement => {
    const find = (name: string) =>
      [...node.querySelectorAll('*')].filter(
        ({ tagName }) => tagName.split(':').at(-1)!.toLowerCase() === name.toLowerCase(),
      )
    return {
      text: (name) => find(name)[0]?.textContent?.trim(),
      all: (name) => find(name).map(wrap),
    }
  }
  return wrap(root as unknown as Element)
}
