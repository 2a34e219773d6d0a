import { once } from 'node:events'
import { Worker } from 'node:worker_threads'

import { expect, it } from 'vitest'

import { endThread } from './endThread'

const ENDED_BY_ITSELF = 0
const ENDED_FROM_OUTSIDE = 1

it.each([
  [
    'packs without a pause',
    'for (;;) { require("node:zlib").deflateRawSync("a"); endIfAsked() }',
    ENDED_BY_ITSELF,
  ],
  [
    'loads SQLite, and waits',
    'new (require("better-sqlite3"))(":memory:"); setInterval(() => {}, 1000)',
    ENDED_BY_ITSELF,
  ],
  ['never hears of it', 'for (;;);', ENDED_FROM_OUTSIDE],
])('ends a thread that %s', async (_what, work, expected) => {
  const parts = JSON.stringify(new URL('endWhenAsked.ts', import.meta.url))
  const script = `import(${parts}).then(({ endIfAsked }) => {
    require('node:worker_threads').parentPort.postMessage('begins')
    ${work}
  })`
  const worker = new Worker(script, { eval: true })
  const ended = once(worker, 'exit')
  await once(worker, 'message')
  await endThread(worker, expected === ENDED_BY_ITSELF ? undefined : 20)
  expect(await ended).toEqual([expected])
  await endThread(worker) // Nobody has to know whether it still runs.
})
