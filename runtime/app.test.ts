import { existsSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs'
import path from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'

import { afterAll, beforeAll, expect, it, vi } from 'vitest'

import { wishForSpellCheck } from './browser/preferences'
import { startDisplay, whyNoDisplay } from './fixtures/display'
import {
  browserProcesses,
  buildProgram,
  programFolder,
  programProfile,
  runProgram,
} from './fixtures/runProgram'

beforeAll(buildProgram)
afterAll(() => rmSync(programFolder, { recursive: true, force: true, maxRetries: 5 }))

const storage = path.join(programProfile, 'Default/Local Storage/leveldb')
const readStorage = () =>
  readdirSync(storage)
    .map((file) => readFileSync(path.join(storage, file), 'latin1'))
    .join()
const browserIsGone = () => vi.waitFor(() => expect(browserProcesses()).toEqual([]))

it('leaves no browser behind, however it ends, and all that this one stored in its profile', async () => {
  const first = runProgram()
  expect(await first.says(/^\d+$/)).toBe('1')
  expect(browserProcesses().length).toBeGreaterThan(1)
  expect(existsSync(path.join(programProfile, 'Crashpad'))).toBe(true)
  await vi.waitFor(() => expect(readStorage()).toContain('starts'))
  first.process.kill('SIGKILL')
  await first.ended

  // At once: the browser of the killed program may still be on its way out.
  const second = runProgram()
  expect(await second.says(/^\d+$/)).toBe('2')
  await Promise.all([second.says(/ready-to-show/), second.says(/typed/)])
  second.interrupt()
  expect(await second.ended).toEqual([0, null])
  // What it said last may come after its end.
  await vi.waitFor(() => expect(second.said.slice(-2)).toEqual(['before-quit', 'will-quit']))
  // What was typed is written down nowhere.
  expect(statSync(path.join(programProfile, 'Default/Sessions')).size).toBe(0)
  await browserIsGone()
})

it('ends well when the browser is gone before it, as after Cmd+Q on a Mac', async () => {
  const program = runProgram()
  await program.says(/typed/)
  const browser = Number.parseInt(
    browserProcesses().find((line) => !line.includes('--type='))!,
    10,
  )
  program.process.kill('SIGTERM')
  await program.says(/before-quit/)
  process.kill(browser, 'SIGKILL')
  expect(await program.ended).toEqual([0, null])
  await browserIsGone()
})

it('asks for a dictionary when the spelling is to be checked, and only then', async () => {
  for (const isWished of [false, true]) {
    wishForSpellCheck(programProfile, isWished, [])
    const program = runProgram()
    await program.says(/typed/)
    if (isWished) await program.says(/^asks https:/)
    else await delay(1_000)
    program.process.kill('SIGTERM')
    await program.ended
    expect(program.said.some((line) => line.startsWith('asks'))).toBe(isWished)
    await browserIsGone()
  }
})

it.skipIf(whyNoDisplay)('opens its windows also on a display that only the browser can reach', async () => {
  const endDisplay = await startDisplay()
  const { DISPLAY = '' } = process.env
  rmSync(`/tmp/.X11-unix/X${DISPLAY.slice(1)}`) // The browser knows a second way.
  const program = runProgram({ DISPLAY })
  await program.says(/reaching the X server/)
  await program.says(/typed/)
  program.process.kill('SIGTERM')
  expect(await program.ended).toEqual([0, null])
  await browserIsGone()
  endDisplay()
})
