import { createReadStream, createWriteStream } from 'node:fs'
import { stat } from 'node:fs/promises'
import { pipeline } from 'node:stream/promises'

import { request } from 'undici'

/** A server that says nothing and takes nothing for so long has stalled. */
export const REMOTE_IDLE_TIMEOUT_MS = 120_000

export interface RemoteRequest {
  method: string
  url: URL
  headers?: Record<string, string>
  /** Text, or the path of a file that is sent piece by piece. */
  body?: string | { file: string }
  /** The answer goes into this file. */
  target?: string
  signal?: AbortSignal
  idleMs?: number
}

export interface RemoteAnswer {
  status: number
  headers: Record<string, string | string[] | undefined>
  text: string
}

/**
 * One request to a server of the user, as the proxy settings have it. It follows no redirection: that would take the
 * password along.
 */
export async function askRemote(options: RemoteRequest): Promise<RemoteAnswer> {
  const { method, url, body, target, signal, idleMs = REMOTE_IDLE_TIMEOUT_MS } = options
  const idle = new AbortController()
  const giveUp = () => idle.abort(new Error(`${url.host} does not answer any more`))
  const timer = setTimeout(giveUp, idleMs)
  const headers = { ...options.headers }
  let content: string | ReturnType<typeof createReadStream> | undefined
  if (typeof body === 'object') {
    headers['content-length'] = String((await stat(body.file)).size)
    content = createReadStream(body.file, { highWaterMark: 256 * 1024 }).on('data', () => timer.refresh())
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
    return { status: answer.statusCode, headers: answer.headers, text }
  } catch (error) {
    throw signals.aborted ? signals.reason : error
  } finally {
    clearTimeout(timer)
    if (typeof content === 'object') content.destroy()
  }
}

/** The first words of what a server answers to a request that it refuses. */
export function refusal(what: string, { status, text }: RemoteAnswer): Error {
  const reason = /<(?:\w+:)?message[^>]*>([^<]+)</i.exec(text)?.[1]?.trim()
  return new Error(`${what}: the server answered ${status}${reason ? ` (${reason})` : ''}`)
}

export interface XmlElement {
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
