import { Worker } from 'node:worker_threads'

import { loggerService } from '../../core/logger'
import { scriptFile } from '../../core/scripts'

const logger = loggerService.withContext('ProxyScript')

const WORKER = scriptFile('services/network/proxy/scriptWorker')
const TIMEOUT_MS = 10_000
/** How long everything goes directly after a script that didn't come back. */
const PAUSE_MS = 30_000

/** A proxy auto-configuration script, which a network gives its computers to choose the proxy for each address. */
export class ProxyScript {
  private worker: Worker | undefined
  private readonly waiting = new Map<number, (way: string) => void>()
  private lastId = 0
  private pausedUntil = 0
  private lastError: string | undefined

  constructor(readonly url: string) {}

  /** "direct" or the address of a proxy; "direct" also while the script can't be asked. */
  find(address: string): Promise<string> {
    if (Date.now() < this.pausedUntil) return Promise.resolve('direct')
    const { promise, resolve } = Promise.withResolvers<string>()
    const id = ++this.lastId
    const timer = setTimeout(() => this.giveUp('It does not answer'), TIMEOUT_MS)
    this.waiting.set(id, (way) => {
      clearTimeout(timer)
      this.waiting.delete(id)
      resolve(way)
    })
    this.worker ??= this.start()
    // The script needs no more than the host, and a path may hold secrets.
    this.worker.postMessage({ id, url: `${new URL(address).origin}/` })
    return promise
  }

  dispose(): void {
    this.pausedUntil = Infinity
    this.stop()
  }

  private stop(): void {
    void this.worker?.terminate()
    this.worker = undefined
    for (const answer of this.waiting.values()) answer('direct')
  }

  private start(): Worker {
    const worker = new Worker(WORKER, {
      workerData: this.url,
      resourceLimits: { maxOldGenerationSizeMb: 128 },
    })
    worker.on('message', ({ id, answer, error }: { id: number; answer?: string; error?: string }) => {
      if (error && error !== this.lastError) logger.warn('The proxy script of the system fails', error)
      this.lastError = error
      this.waiting.get(id)?.(parseAnswer(answer))
    })
    worker.on('error', (error) => this.giveUp(error))
    worker.unref()
    return worker
  }

  private giveUp(reason: unknown): void {
    logger.warn('The proxy script of the system is left out for now', reason)
    this.pausedUntil = Date.now() + PAUSE_MS
    this.stop()
  }
}

const SCHEMES: Record<string, string> = {
  PROXY: 'http',
  HTTP: 'http',
  HTTPS: 'https',
  SOCKS: 'socks5',
  SOCKS5: 'socks5',
  SOCKS4: 'socks4',
}

/** Scripts answer "PROXY a:8080; PROXY b:8080; DIRECT", best first. */
export function parseAnswer(answer = ''): string {
  const [kind = '', host] = answer.split(';')[0]!.trim().split(/\s+/)
  const scheme = SCHEMES[kind.toUpperCase()]
  return scheme && host ? `${scheme}://${host}` : 'direct'
}
