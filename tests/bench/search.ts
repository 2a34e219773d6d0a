import { rmSync } from 'node:fs'
import { setImmediate } from 'node:timers/promises'

import { DataApiService } from '@main/data/api/DataApiService'
import { DbService } from '@main/data/db/DbService'

import { seedProfile } from '../../tools/seedProfile'
import { testApp } from '../support/testApp'
import type { Benchmark } from './types'

const PAGE_MS = 100
/** A frame: longer, and everything else that runs stutters. */
const FRAME_MS = 16
const ROUNDS = 20

const app = await testApp({ services: { DbService, DataApiService } })
process.once('exit', () => rmSync(app.folder, { recursive: true, force: true }))
const { $client: database } = app.get('DbService').getDb()
seedProfile(database, { messages: 100_000 })
/** Words that only the oldest messages hold: nothing is further to find. */
const [oldest, second] = database
  .prepare("SELECT id FROM message WHERE role = 'user' ORDER BY created_at, id LIMIT 2")
  .pluck()
  .all()
const write = database.prepare('UPDATE message SET data = ? WHERE id = ?')
const hold = (text: string) => JSON.stringify({ parts: [{ type: 'text', text }] })
write.run(hold('Что такое Запутанность?'), oldest)
write.run(hold('解释量子'), second)

// What every window has asked for long before somebody searches.
await ask('/topics', {})

let longestStretch = 0

/** How long the first page takes, in the middle of all rounds. */
async function search(q: string): Promise<number> {
  const times: number[] = []
  const stretches: number[] = []
  for (let round = 0; round < ROUNDS; round += 1) {
    const start = performance.now()
    let isRunning = true
    let stretch = 0
    const request = ask('/search/messages', { q }).finally(() => (isRunning = false))
    for (let last = threadTime(); isRunning; last = threadTime()) {
      await setImmediate()
      stretch = Math.max(stretch, threadTime() - last)
    }
    stretches.push(stretch)
    const { data, error } = await request
    times.push(performance.now() - start)
    const groups = (data as { groups: { items: unknown[] }[] } | undefined)?.groups
    if (!groups?.[0]?.items.length) throw new Error(error?.message ?? `Nothing found for ${q}`)
  }
  longestStretch = Math.max(longestStretch, median(stretches))
  return median(times)
}

const median = (values: number[]): number => values.toSorted((a, b) => a - b)[ROUNDS / 2]!

/** Not by the clock, which also counts what other programs of a busy machine take. */
function threadTime(): number {
  const { user, system } = process.threadCpuUsage()
  return (user + system) / 1000
}

function ask(path: string, params: object) {
  const server = app.get('DataApiService').getApiServer()
  return server.handleRequest({ id: '', method: 'GET', path, params } as never)
}

const figure = (name: string, q: string): Benchmark => ({
  name: `${name} in 100,000 messages`,
  unit: 'ms',
  target: PAGE_MS,
  run: () => search(q),
})

export const benchmarks: Benchmark[] = [
  figure('a Cyrillic word', 'данные'),
  figure('a Cyrillic word of one message', 'запутанность'),
  figure('a Chinese word', '模型'),
  figure('a Chinese word of one message', '量子'),
  {
    name: 'longest that a search held up the thread',
    unit: 'ms',
    target: FRAME_MS,
    run: async () => longestStretch,
  },
]
