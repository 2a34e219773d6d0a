import { Worker } from 'node:worker_threads'

import { endThread } from '../../core/endThread'
import { scriptFile } from '../../core/scripts'
import type { StoreOrder, StoreReply, StoreTasks } from './storeWorker'

const WORKER = scriptFile('knowledge/store/storeWorker')

type Task = keyof StoreTasks
type Answer<Name extends Task> = Awaited<ReturnType<StoreTasks[Name]>>

/** The thread of the indexes. It starts with the first order; when it breaks down, all its stores are closed. */
export class StoreThread {
  private worker: Worker | undefined
  private readonly waiting = new Map<number, PromiseWithResolvers<unknown>>()
  private lastId = 0

  constructor(private readonly onEnd: (error: Error) => void) {}

  ask<Name extends Task>(task: Name, ...values: Parameters<StoreTasks[Name]>): Promise<Answer<Name>> {
    const worker = (this.worker ??= this.start())
    const answered = Promise.withResolvers<unknown>()
    const id = ++this.lastId
    this.waiting.set(id, answered)
    // While somebody waits, the program doesn't end.
    worker.ref()
    worker.postMessage({ id, task, values } satisfies StoreOrder)
    return answered.promise as Promise<Answer<Name>>
  }

  async stop(): Promise<void> {
    const { worker } = this
    this.worker = undefined
    if (worker) await endThread(worker)
  }

  private start(): Worker {
    const worker = new Worker(WORKER, { resourceLimits: { maxOldGenerationSizeMb: 1024 } })
    let failure = new Error('The thread of the knowledge indexes has ended')
    worker.on('message', (reply: StoreReply) => {
      const answered = this.waiting.get(reply.id)
      this.waiting.delete(reply.id)
      if (this.waiting.size === 0) worker.unref()
      if ('error' in reply) answered?.reject(reply.error)
      else answered?.resolve(reply.value)
    })
    worker.on('error', (error) => (failure = error as Error))
    worker.once('exit', () => {
      const isUnexpected = this.worker === worker
      if (isUnexpected) this.worker = undefined
      for (const { reject } of this.waiting.values()) reject(failure)
      this.waiting.clear()
      if (isUnexpected) this.onEnd(failure)
    })
    return worker
  }
}
