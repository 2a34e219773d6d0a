import { mkdtempSync, rmSync, truncateSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'

import { hashWithSize } from '@main/core/atomicFiles/contentHash'
import { read } from '@main/files/fileOperations'
import { readTextFileWithAutoEncoding } from '@main/files/textDecoding'

import type { Benchmark } from './types'

/** A frame: longer, and everything else that runs stutters. */
const FRAME_MS = 16

const folder = mkdtempSync(path.join(os.tmpdir(), 'vorelith-bench-'))
process.once('exit', () => rmSync(folder, { recursive: true, force: true }))
const huge = path.join(folder, 'huge.bin')
writeFileSync(huge, '')
truncateSync(huge, 200_000_000)
const text = path.join(folder, 'long.txt')
writeFileSync(text, 'Grüße, 世界 '.repeat(2_000_000))

/**
 * How many milliseconds the thread worked at most between two turns of its loop. Waiting for a busy machine doesn't
 * count, nor do the three longest: now and then memory is tidied up.
 */
async function longestWork(work: () => Promise<unknown>): Promise<number> {
  const turns: number[] = []
  let last = process.threadCpuUsage()
  const timer = setInterval(() => {
    const { user, system } = process.threadCpuUsage(last)
    last = process.threadCpuUsage()
    turns.push((user + system) / 1000)
  }, 0)
  await work()
  clearInterval(timer)
  return turns.toSorted((a, b) => b - a)[3] ?? Infinity
}

const figure = (name: string, work: () => Promise<unknown>): Benchmark => ({
  name: `thread held up by ${name}`,
  unit: 'ms',
  target: FRAME_MS,
  run: () => longestWork(work),
})

export const benchmarks: Benchmark[] = [
  figure('hashing a file of 200 MB', () => hashWithSize(huge)),
  figure('reading a file of 200 MB', () => read(huge, { encoding: 'binary' })),
  figure('reading a text of 30 MB', () => readTextFileWithAutoEncoding(text)),
]
