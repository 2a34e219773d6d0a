import type { Readable, Writable } from 'node:stream'

import { reportError } from '../errors'
import type { Unsubscribe } from '../types'
import type { Commands, Events } from './protocol'

type Listener<Event extends keyof Events> = (value: Events[Event], sessionId: string | undefined) => void
type Answer = { id: number; result?: unknown; error?: { message: string } }
type Notice = { method: keyof Events; params: never; sessionId?: string }
interface Question {
  method: string
  sessionId?: string
  resolve(result: unknown): void
  reject(error: Error): void
}

/** Long enough for a browser on a busy machine; a page that hangs answers never. */
const PATIENCE_MS = 30_000
const END = 0

/** The browser is gone or never heard of the session: what was asked for has lost its object. */
export class GoneError extends Error {}

/** What a page asked for needs no answer once the page has gone on, and an order none once its window is closed. */
export function reportUnlessGone(error: unknown, doing: string): void {
  const isGone = error instanceof GoneError || /invalid interceptionid/i.test(String(error))
  if (!isGone) reportError(error, doing)
}

/** Speaks the DevTools protocol over the pipe to the browser; messages end with a zero byte. */
export class DevTools {
  private readonly questions = new Map<number, Question>()
  private readonly listeners = new Map<keyof Events, Set<{ listener: Listener<never> }>>()
  private lastId = 0
  private unfinished: Buffer[] = []
  private isClosed = false

  constructor(
    private readonly input: Writable,
    output: Readable,
  ) {
    output.on('data', (data: Buffer) => this.read(data))
    output.on('close', () => this.close())
    // A broken pipe says the same as its end, which follows.
    output.on('error', () => this.close())
    input.on('error', () => this.close())
  }

  /** `patience` 0 waits as long as it takes. */
  send<Method extends keyof Commands>(
    method: Method,
    params?: Commands[Method][0],
    { sessionId, patience = PATIENCE_MS }: { sessionId?: string; patience?: number } = {},
  ): Promise<Commands[Method][1]> {
    if (this.isClosed) return Promise.reject(new GoneError('The browser has ended'))
    return new Promise((resolve, reject) => {
      const id = ++this.lastId
      const timer = patience
        ? setTimeout(() => {
            this.questions.delete(id)
            reject(new Error(`The browser did not answer ${method} in time`))
          }, patience)
        : undefined
      const settle =
        <Value>(end: (value: Value) => void) =>
        (value: Value) => {
          clearTimeout(timer)
          end(value)
        }
      this.questions.set(id, { method, sessionId, resolve: settle(resolve), reject: settle(reject) })
      this.input.write(`${JSON.stringify({ id, method, params, sessionId })}\0`)
    })
  }

  on<Event extends keyof Events>(event: Event, listener: Listener<Event>): Unsubscribe {
    const entry = { listener }
    const entries = this.listeners.get(event) ?? new Set()
    this.listeners.set(event, entries.add(entry))
    return () => entries.delete(entry)
  }

  private read(data: Buffer): void {
    let start = 0
    for (let end = data.indexOf(END); end !== -1; end = data.indexOf(END, start)) {
      this.unfinished.push(data.subarray(start, end))
      const message = JSON.parse(Buffer.concat(this.unfinished).toString()) as Answer | Notice
      this.unfinished = []
      start = end + 1
      if ('id' in message) this.settle(message)
      else this.notify(message)
    }
    if (start < data.length) this.unfinished.push(data.subarray(start))
  }

  private settle({ id, result, error }: Answer): void {
    const question = this.questions.get(id)
    this.questions.delete(id)
    if (!error) return question?.resolve(result)
    const isGone =
      /session with given id|no target with given id|browser window not found|target closed|target crashed|not attached to an active page/i.test(
        error.message,
      )
    const text = `${question?.method}: ${error.message}`
    question?.reject(isGone ? new GoneError(text) : new Error(text))
  }

  private notify({ method, params, sessionId }: Notice): void {
    if (method === 'Target.detachedFromTarget') this.forget((params as Events[typeof method]).sessionId)
    for (const { listener } of this.listeners.get(method) ?? []) listener(params, sessionId)
  }

  /** The browser leaves some questions to a closed page without an answer. */
  private forget(gone: string): void {
    for (const [id, { sessionId, method, reject }] of this.questions) {
      if (sessionId !== gone) continue
      this.questions.delete(id)
      reject(new GoneError(`${method}: the page is gone`))
    }
  }

  private close(): void {
    this.isClosed = true
    for (const { reject } of this.questions.values()) reject(new GoneError('The browser has ended'))
    this.questions.clear()
  }
}
