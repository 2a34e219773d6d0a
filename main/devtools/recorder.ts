import { randomUUID } from 'node:crypto'
import http, { type ClientRequest, type IncomingMessage } from 'node:http'
import https from 'node:https'
import { syncBuiltinESMExports } from 'node:module'

import { getErrorMessage } from '@shared/utils/errorMessage'

import {
  BODY_LIMIT,
  type CapturedBody,
  captureBody,
  isTextLike,
  noteOf,
  readWebBody,
  textBody,
  toBuffer,
} from './bodies'
import { redactHeaders, redactUrl } from './redact'

/** One request of the main process, as the panel gets it. */
export interface NetworkEvent {
  id: string
  source: 'fetch' | 'http' | 'https'
  state: 'pending' | 'success' | 'error'
  method: string
  url: string
  startedAt: number
  requestHeaders?: Record<string, string>
  requestBody?: CapturedBody
  status?: number
  statusText?: string
  responseHeaders?: Record<string, string>
  responseStartedAt?: number
  responseBody?: CapturedBody
  responseBodyError?: string
  completedAt?: number
  duration?: number
  error?: string
}

export interface Recorded {
  add(event: NetworkEvent): void
  change(id: string, patch: Partial<NetworkEvent>): void
}

/** Records every request of this process from now on, and never changes what becomes of one. Answers what ends it. */
export function recordRequests(events: Recorded): () => void {
  const modules = [
    [http, 'http'],
    [https, 'https'],
  ] as const
  const undo = [
    replace(globalThis, 'fetch', (fetch) => recordFetch(fetch, events)),
    ...modules.flatMap(([module, source]) =>
      (['request', 'get'] as const).map((name) =>
        replace(module as Record<typeof name, Client>, name, (original) =>
          recordClient(original, source, events),
        ),
      ),
    ),
  ]
  syncBuiltinESMExports()
  return () => {
    for (const restore of undo) restore()
    syncBuiltinESMExports()
  }
}

/** A wrapper that somebody has put around ours stays. */
function replace<Key extends string, Value>(
  owner: Record<Key, Value>,
  name: Key,
  wrap: (original: Value) => Value,
): () => void {
  const original = owner[name]
  const wrapper = wrap(original)
  owner[name] = wrapper
  return () => {
    if (owner[name] === wrapper) owner[name] = original
  }
}

function begin(): { id: string; startedAt: number; end: () => Partial<NetworkEvent> } {
  const start = performance.now()
  return {
    id: randomUUID(),
    startedAt: Date.now(),
    end: () => ({ completedAt: Date.now(), duration: performance.now() - start }),
  }
}

function outcomeOf(status = 0, reason = ''): Partial<NetworkEvent> {
  if (status >= 200 && status < 300) return { state: 'success' }
  const text = [status || '', reason].filter(Boolean).join(' ')
  return { state: 'error', error: text ? `HTTP ${text}` : 'HTTP status is not 2xx' }
}

const contentTypeOf = (headers?: Record<string, string>): string | undefined =>
  Object.entries(headers ?? {}).find(([name]) => name.toLowerCase() === 'content-type')?.[1]

// ---- fetch ------------------------------------------------------------------------------------------------

const recordFetch =
  (fetch: typeof globalThis.fetch, events: Recorded): typeof globalThis.fetch =>
  async (input, init) => {
    const { id, startedAt, end } = begin()
    const request = input instanceof Request ? input : undefined
    const headers = new Headers(request?.headers)
    new Headers(init?.headers).forEach((value, name) => headers.set(name, value))
    const requestHeaders = redactHeaders(headers)
    const contentType = contentTypeOf(requestHeaders)
    events.add({
      id,
      source: 'fetch',
      state: 'pending',
      method: (init?.method ?? request?.method ?? 'GET').toUpperCase(),
      url: redactUrl(request?.url ?? String(input as string | URL)),
      startedAt,
      requestHeaders,
      requestBody: captureBody(init?.body, contentType),
    })
    if (request?.body && !init?.body) {
      void captureClone(request, contentType, 'request').then((requestBody) =>
        events.change(id, { requestBody }),
      )
    }
    try {
      const response = await fetch.call(globalThis, input, init)
      const { status, statusText } = response
      const responseHeaders = redactHeaders(response.headers)
      events.change(id, { ...outcomeOf(status, statusText), status, statusText, responseHeaders, ...end() })
      void captureClone(response, contentTypeOf(responseHeaders), 'response').then((responseBody) =>
        events.change(id, { responseBody }),
      )
      return response
    } catch (error) {
      events.change(id, { state: 'error', error: getErrorMessage(error), ...end() })
      throw error
    }
  }

async function captureClone(
  message: Request | Response,
  contentType: string | undefined,
  kind: 'request' | 'response',
): Promise<CapturedBody> {
  if (!isTextLike(contentType)) return { contentType, note: `Binary ${kind} body is not captured.` }
  try {
    return await readWebBody(message.clone(), contentType, `No ${kind} body.`)
  } catch (error) {
    return noteOf(error, contentType)
  }
}

// ---- the client modules -----------------------------------------------------------------------------------

type Client = typeof http.request

const recordClient = (original: Client, source: 'http' | 'https', events: Recorded): Client =>
  ((...args: Parameters<Client>) => {
    const { id, startedAt, end } = begin()
    const description = describeCall(args, source)
    events.add({ id, source, state: 'pending', startedAt, ...description })
    let isDone = false
    const complete = (patch: Partial<NetworkEvent>) => {
      if (!isDone) events.change(id, { ...patch, ...end() })
      isDone = true
    }
    let request: ClientRequest
    try {
      request = original(...args)
    } catch (error) {
      complete({ state: 'error', error: getErrorMessage(error) })
      throw error
    }
    followBody(request, contentTypeOf(description.requestHeaders), (requestBody) =>
      events.change(id, { requestBody }),
    )
    // Beside the listeners of its owner: with one of ours alone, nobody would read the answer.
    const { emit } = request
    request.emit = (name: string, ...values: unknown[]) => {
      if (name === 'response') {
        const { statusCode, statusMessage, headers } = values[0] as IncomingMessage
        const responseHeaders = redactHeaders(Object.entries(headers))
        const contentType = contentTypeOf(responseHeaders)
        const note = 'The body is not captured, since reading it would change how its owner does.'
        complete({
          ...outcomeOf(statusCode, statusMessage),
          status: statusCode,
          statusText: statusMessage,
          responseHeaders,
          responseStartedAt: Date.now(),
          responseBody: { contentType, note },
        })
      }
      if (name === 'error') complete({ state: 'error', error: getErrorMessage(values[0]) })
      if (name === 'timeout') events.change(id, { error: 'Request timed out' })
      return emit.call(request, name, ...values)
    }
    return request
  }) as Client

function describeCall(args: unknown[], source: 'http' | 'https') {
  const [first, second] = args
  const hasUrl = typeof first === 'string' || first instanceof URL
  const url = hasUrl ? URL.parse(first) : null
  const given = hasUrl ? second : first
  const options = (typeof given === 'object' && given !== null ? given : {}) as http.RequestOptions
  const host = options.hostname ?? options.host ?? url?.host ?? 'unknown'
  const authority = options.port && !host.includes(':') ? `${host}:${options.port}` : host
  const wanted = options.path ?? (url ? url.pathname + url.search : '/')
  const path = /^(?:\/|https?:\/\/)/.test(wanted) ? wanted : `/${wanted}`
  const headers = Array.isArray(options.headers) ? [] : Object.entries(options.headers ?? {})
  return {
    method: (options.method ?? 'GET').toUpperCase(),
    url: redactUrl(`${options.protocol ?? url?.protocol ?? `${source}:`}//${authority}${path}`),
    requestHeaders: redactHeaders(headers),
  }
}

/** What its owner writes, told when it has ended. */
function followBody(
  request: ClientRequest,
  contentType: string | undefined,
  tell: (body: CapturedBody) => void,
): void {
  const kept: Buffer[] = []
  let size = 0
  const note = (chunk: unknown, encoding: unknown) => {
    if (typeof chunk !== 'string' && !ArrayBuffer.isView(chunk)) return
    const as = typeof encoding === 'string' ? (encoding as BufferEncoding) : 'utf8'
    const bytes = typeof chunk === 'string' ? Buffer.from(chunk, as) : toBuffer(chunk)
    if (size <= BODY_LIMIT) kept.push(Buffer.from(bytes.subarray(0, BODY_LIMIT + 1)))
    size += bytes.length
  }
  const { write, end } = request
  request.write = ((...args: Parameters<typeof write>) => {
    note(args[0], args[1])
    return write.apply(request, args)
  }) as typeof write
  request.end = ((...args: Parameters<typeof end>) => {
    note(args[0], args[1])
    const result = end.apply(request, args)
    if (size > 0) {
      queueMicrotask(() =>
        tell(
          isTextLike(contentType)
            ? textBody(Buffer.concat(kept).toString(), contentType, size, size > BODY_LIMIT)
            : { contentType, size, note: 'Binary body is not captured.' },
        ),
      )
    }
    return result
  }) as typeof end
}
