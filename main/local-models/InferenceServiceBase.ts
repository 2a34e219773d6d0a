import { Worker } from 'node:worker_threads'

import type { LocalModelKind } from '@shared/data/localModel'
import { LOCAL_EMBEDDING_MAX_INPUT_TOKENS } from '@shared/data/localModel'
import { KeyedMutex } from '@shared/utils/keyedMutex'

import { application } from '../core/application'
import { BaseService, LifecycleState } from '../core/lifecycle'
import { loggerService } from '../core/logger'
import { isDarwinX64 } from '../core/platform'
import { scriptFile } from '../core/scripts'
import { raceWithAbort } from '@shared/utils/raceWithAbort'
import { toScriptCommand } from '../services/environment/spawn'
import { onnxRuntimeBinaryService } from './onnxRuntimeBinaryService'
import type { InferenceOrder, InferenceReply, InferenceRequest, InferenceResult } from './worker/orders'

/** A loaded model takes up to 2 GB. */
const INFERENCE_WORKER_IDLE_TIMEOUT_MS = 120_000

interface InferenceWorker {
  /** Speaks with the process, and ends with it. */
  thread: Worker
  /** Its requests go as ours went when it started. */
  proxyVersion: number
  /** It has worked with its model, and keeps it. */
  hasModel: boolean
}

interface Pending extends PromiseWithResolvers<InferenceResult> {
  onProgress?: ((progress: number) => void) | undefined
}

export interface SendOptions {
  signal?: AbortSignal | undefined
  /** From 0 to 1. */
  onProgress?: (progress: number) => void
}

/** One kind of model, run in a process of its own that is there while somebody needs it. */
export abstract class InferenceServiceBase extends BaseService {
  private worker: InferenceWorker | undefined
  private readonly pending = new Map<string, Pending>()
  private idSeq = 0
  private waiting = 0
  private readonly turns = new KeyedMutex()
  /** What happens between two workers. */
  private between: Promise<unknown> = Promise.resolve()
  private idleTimer: NodeJS.Timeout | undefined
  private readonly logger

  constructor(readonly kind: LocalModelKind) {
    super()
    this.logger = loggerService.withContext(`InferenceService:${kind}`)
  }

  get isBusy(): boolean {
    return this.waiting > 0
  }

  /** Then nobody needs to look for the files of the model. */
  protected get hasModel(): boolean {
    return this.worker?.hasModel ?? false
  }

  /** One request after another. Who gives up hears so at once, though the worker may go on for a while. */
  async send(order: InferenceOrder, { signal, onProgress }: SendOptions = {}): Promise<InferenceResult> {
    signal?.throwIfAborted()
    this.waiting += 1
    const turn = this.turns.runExclusive(this.kind, () => this.sendNow(order, { signal, onProgress }))
    try {
      return await (signal ? raceWithAbort(turn, signal) : turn)
    } finally {
      this.waiting -= 1
      this.idleTimer =
        this.idleTimer?.refresh() ?? setTimeout(this.release, INFERENCE_WORKER_IDLE_TIMEOUT_MS).unref()
    }
  }

  /** Requests under way fail; those that come meanwhile wait until `work` is done. */
  terminateThen<Result>(work: () => Promise<Result>): Promise<Result> {
    const worker = this.worker
    this.worker = undefined
    clearTimeout(this.idleTimer)
    this.idleTimer = undefined
    this.failAll(new Error('inference host terminated'))
    const done = this.between.then(async () => {
      if (worker) await end(worker.thread)
      return work()
    })
    this.between = done.catch(() => {}) // Its caller hears of it.
    return done
  }

  terminate = (): Promise<void> => this.terminateThen(async () => {})

  protected override async onStop(): Promise<void> {
    await this.terminate()
    await this.settled() // A download that has been cut off takes its beginning away.
  }

  // ---- the working parts ------------------------------------------------------------------------------

  private async sendNow(
    order: InferenceOrder,
    { signal, onProgress }: SendOptions,
  ): Promise<InferenceResult> {
    signal?.throwIfAborted()
    let worker: InferenceWorker
    do worker = await this.ensureWorker()
    while (worker !== this.worker) // One that was told to end meanwhile would never answer.
    signal?.throwIfAborted()
    const id = String((this.idSeq += 1))
    const pending: Pending = { ...Promise.withResolvers<InferenceResult>(), onProgress }
    this.pending.set(id, pending)
    worker.thread.postMessage({ ...order, id } satisfies InferenceRequest)
    try {
      const result = await (signal ? raceWithAbort(pending.promise, signal) : pending.promise)
      worker.hasModel ||= !order.type.startsWith('load')
      return result
    } finally {
      this.pending.delete(id)
    }
  }

  private async ensureWorker(): Promise<InferenceWorker> {
    if (isDarwinX64) {
      throw new Error(
        'Local model inference is not supported on Intel Mac (darwin x64) — the inference runtime has no build for it.',
      )
    }
    const { version } = await application.get('ProxyService').getRoutingSnapshot()
    if (this.worker && this.worker.proxyVersion !== version) await this.terminate()
    await this.settled()
    // Not `isReady`, which stays true until it has stopped: a process started meanwhile would be left behind.
    if (this.state !== LifecycleState.Ready) throw new Error('inference host is shutting down')
    return (this.worker ??= this.start(version))
  }

  private async settled(): Promise<void> {
    for (let seen; seen !== this.between;) await (seen = this.between)
  }

  private start(proxyVersion: number): InferenceWorker {
    const program = scriptFile('local-models/worker/inferenceWorker')
    const args = [onnxRuntimeBinaryService.bindingPath, String(LOCAL_EMBEDDING_MAX_INPUT_TOKENS)]
    const thread = new Worker(scriptFile('local-models/worker/inferenceThread'), {
      workerData: toScriptCommand(program, args),
    })
    const worker = { thread, proxyVersion, hasModel: false }
    thread.on('message', (reply: InferenceReply) => this.take(reply))
    thread.on('error', (error: Error) => {
      if (this.worker !== worker) return
      this.worker = undefined
      this.failAll(error)
    })
    return worker
  }

  private take(reply: InferenceReply): void {
    if (reply.type === 'progress') this.pending.get(reply.id)?.onProgress?.(reply.progress)
    else if (reply.type === 'error') this.settle(reply.id)?.reject(new Error(reply.message))
    else this.settle(reply.id)?.resolve(reply)
  }

  private settle(id: string): Pending | undefined {
    const pending = this.pending.get(id)
    this.pending.delete(id)
    return pending
  }

  private failAll(error: Error): void {
    if (this.pending.size > 0) this.logger.error('inference worker failed', error)
    for (const id of this.pending.keys()) this.settle(id)?.reject(error)
  }

  private readonly release = (): void => {
    if (this.isBusy) return
    this.logger.debug('releasing idle inference worker')
    void this.terminate()
  }
}

async function end(thread: Worker): Promise<void> {
  thread.postMessage('end')
  await new Promise((resolve) => thread.once('exit', resolve))
}
