import { mkdtempSync, rmSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'

import { app, createWindow, messages } from '@runtime'

import type { Benchmark } from './types'

const fixtures = path.resolve('runtime/fixtures')
const browserProfile = mkdtempSync(path.join(os.tmpdir(), 'vorelith-bench-'))
process.once('exit', () => rmSync(browserProfile, { recursive: true, force: true, maxRetries: 5 }))

await app.start({
  name: 'Bench',
  version: '1.0.0',
  isPackaged: true,
  pagesRoot: path.join(fixtures, 'pages'),
  browserProfile,
  headless: true,
})
messages.handle('echo', (_event, value: unknown) => value)
const { page } = createWindow({ webPreferences: { bridge: path.join(fixtures, 'bridge.js') } })
await page.loadFile(path.join(fixtures, 'pages/index.html'))

/** The median, by the page's clock: what its user waits for. */
const measure = (value: string, rounds: number): Promise<number> =>
  page.executeScript(`(async () => {
    const value = ${value}
    const times = []
    for (let round = 0; round < ${rounds}; round += 1) {
      const start = performance.now()
      await api.invoke('echo', value)
      times.push(performance.now() - start)
    }
    return times.sort((a, b) => a - b)[${rounds / 2}]
  })()`)

const figure = (name: string, target: number, value: string, rounds: number): Benchmark => ({
  name: `${name} to the main process and back`,
  unit: 'ms',
  target,
  run: () => measure(value, rounds),
})

export const benchmarks: Benchmark[] = [
  figure('a small message', 1, `{ id: 1, text: 'Hello' }`, 1000),
  figure('1 MB of text', 40, `'A line of text. '.repeat(2 ** 16)`, 50),
  figure('1 MB of bytes', 40, `new Uint8Array(2 ** 20).fill(7)`, 50),
  figure(
    '1 MB in 2,000 records',
    40,
    `Array.from({ length: 2000 }, (_, id) => ({ id, text: 'Größe … '.repeat(45), tags: ['a', null, true] }))`,
    50,
  ),
]
