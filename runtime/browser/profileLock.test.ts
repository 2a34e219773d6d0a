import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, rmSync, symlinkSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'

import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'

import { setErrorHook } from '../errors'
import { freeProfile, noteHolder } from './profileLock'

const PATIENCE_MS = 300

let profile: string
beforeEach(() => {
  profile = mkdtempSync(path.join(os.tmpdir(), 'lock-test-'))
})
afterEach(() => rmSync(profile, { recursive: true }))

const lock = (holder: string) => symlinkSync(holder, path.join(profile, 'SingletonLock'))

describe.skipIf(process.platform === 'win32')('a lock that a crash has left', () => {
  it.each([
    ['names the computer as it was called then', `elsewhere-${process.pid}`],
    ['has the number of another program', `${os.hostname()}-${process.pid}`],
  ])('holds nobody up when it %s', async (_, holder) => {
    lock(holder)
    const outcomes = [freeProfile(profile).then(() => 'free'), nextTurn('held')]
    expect(await Promise.race(outcomes)).toBe('free')
  })

  it('goes with its browser when that one hangs', async () => {
    const script = 'setInterval(() => {}, 1000)'
    const hanging = spawn(process.execPath, ['-e', script, '--', `--user-data-dir=${profile}`])
    const ended = once(hanging, 'exit')
    lock(`${os.hostname()}-${hanging.pid}`)
    const report = vi.fn()
    setErrorHook(report)
    await freeProfile(profile, PATIENCE_MS)
    expect(report).toHaveBeenCalledOnce()
    expect(await ended).toEqual([null, 'SIGKILL'])
  })
})

it.runIf(process.platform === 'linux').each(['was noted', 'crashed before that'])(
  'waits for a browser that still puts away what pages stored, when it %s',
  async (how) => {
    const file = path.join(profile, 'Default/Local Storage/leveldb/LOCK')
    mkdirSync(path.dirname(file), { recursive: true })
    const script = `
    const database = new (require('node:sqlite').DatabaseSync)(process.argv[1])
    database.exec('BEGIN EXCLUSIVE')
    console.log('locked')
    process.stdin.resume()`
    const browser = spawn(process.execPath, ['-e', script, '--', file, `--user-data-dir=${profile}`])
    await once(browser.stdout, 'data')
    if (how === 'was noted') {
      lock(`${os.hostname()}-${browser.pid}`)
      await noteHolder(profile)
      rmSync(path.join(profile, 'SingletonLock'))
      rmSync(file)
    }
    const free = freeProfile(profile).then(() => 'free')
    expect(await Promise.race([free, nextTurn('held')])).toBe('held')
    browser.stdin.end()
    expect(await free).toBe('free')
  },
)
