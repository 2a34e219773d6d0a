import { setTimeout as delay } from 'node:timers/promises'
import { Worker } from 'node:worker_threads'

import { expect, it } from 'vitest'

import { prepareEnd } from './endThread'

it('ends a thread that loads SQLite only when it has done so, or has failed', async () => {
  const load = `require('node:worker_threads').parentPort.postMessage(new (require('better-sqlite3'))(':memory:').open)`
  for (const [script, expected] of [
    [`${load}; setInterval(() => {}, 1000)`, [true]],
    [`throw new Error('No room')`, []],
  ] as const) {
    const heard: unknown[] = []
    const worker = new Worker(script, { eval: true }).on('message', (word) => heard.push(word))
    worker.on('error', () => {})
    const end = prepareEnd(worker)
    await delay(5)
    await end()
    expect(heard).toEqual(expected)
  }
})
