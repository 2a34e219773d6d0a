import type { LanguageRegistration, ThemeRegistration } from 'shiki/core'

import type { Loaded } from './grammars'
import { loadOnce } from './loadOnce'
import type { HighlightChunkResult, WorkerAnswer, WorkerRequest } from './types'

const REQUEST_TIMEOUT = { init: 5000, highlight: 30_000, default: 10_000 }

type Request = WorkerRequest extends infer Each ? (Each extends unknown ? Omit<Each, 'id'> : never) : never
type Settle = PromiseWithResolvers<HighlightChunkResult | undefined>

/** The page's end of the worker: one answer to each request, or an error in good time. */
export class HighlightWorker {
  /** Grammars and themes that it has or is getting. */
  private readonly loads = new Map<string, Promise<unknown>>()
  private readonly worker: Worker
  private readonly pending = new Map<number, Settle>()
  private nextId = 0

  constructor() {
    this.worker = new Worker(new URL('./highlight.worker.ts', import.meta.url), {
      type: 'module',
      name: 'highlight',
    })
    this.worker.onmessage = ({ data }: MessageEvent<WorkerAnswer>) => {
      const request = this.pending.get(data.id)
      if (data.type === 'error') request?.reject(new Error(data.error))
      else request?.resolve(data.result)
    }
    this.worker.onerror = (event) => this.failAll(new Error(event.message || 'The highlight worker failed'))
  }

  async send(request: Request): Promise<HighlightChunkResult | undefined> {
    const id = this.nextId++
    const settle: Settle = Promise.withResolvers()
    this.pending.set(id, settle)
    const limit =
      request.type === 'init' || request.type === 'highlight'
        ? REQUEST_TIMEOUT[request.type]
        : REQUEST_TIMEOUT.default
    const timer = setTimeout(() => settle.reject(new Error(`Worker ${request.type} request timeout`)), limit)
    try {
      this.worker.postMessage({ ...request, id })
      return await settle.promise
    } finally {
      clearTimeout(timer)
      this.pending.delete(id)
    }
  }

  /** Hands over what it doesn't have yet. */
  async load(language: Loaded<LanguageRegistration>, theme: Loaded<ThemeRegistration>): Promise<void> {
    const send = (languages: LanguageRegistration[], themes: ThemeRegistration[]) =>
      this.send({ type: 'load', languages, themes })
    await Promise.all([
      loadOnce(this.loads, `language ${language.name}`, () => send(language.registrations, [])),
      loadOnce(this.loads, `theme ${theme.name}`, () => send([], theme.registrations)),
    ])
  }

  end(): void {
    this.worker.terminate()
    this.failAll(new Error('The highlight worker was ended'))
  }

  private failAll(error: Error): void {
    for (const { reject } of this.pending.values()) reject(error)
  }
}
