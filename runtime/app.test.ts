import { rmSync } from 'node:fs'

import { afterAll, beforeAll, expect, it, vi } from 'vitest'

import { browserProcesses, buildProgram, programFolder, runProgram } from './fixtures/runProgram'

beforeAll(buildProgram, 30_000)
afterAll(() => rmSync(programFolder, { recursive: true, force: true, maxRetries: 5 }))

const browserIsGone = () => vi.waitFor(() => expect(browserProcesses()).toEqual([]), { timeout: 5_000 })

it('leaves no browser behind, however it ends, and what pages stored', async () => {
  const first = runProgram()
  expect(await first.says(/^\d+$/)).toBe('1')
  expect(browserProcesses().length).toBeGreaterThan(1)
  first.process.kill('SIGKILL')
  await first.ended

  // At once: the browser of the killed program may still be on its way out.
  const second = runProgram()
  expect(await second.says(/^\d+$/)).toBe('2')
  await second.says(/ready-to-show/)
  second.process.kill('SIGTERM')
  expect(await second.ended).toEqual([0, null])
  expect(second.said.slice(-2)).toEqual(['before-quit', 'will-quit'])
  await browserIsGone()
}, 60_000)
