import { spawn, type ChildProcess } from 'node:child_process'
import {
  existsSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
} from 'node:fs'
import os from 'node:os'
import path from 'node:path'

import { afterEach, beforeEach, expect, it, vi } from 'vitest'

const PROGRAM = path.join(import.meta.dirname, 'fixtures/program.mjs')

interface Line {
  pid: number
  event: string
  args?: string[]
  cwd?: string
}

let folder: string
let userData: string

beforeEach(() => {
  folder = mkdtempSync(path.join(os.tmpdir(), 'instance-test-'))
  userData = path.join(folder, 'user data')
})

afterEach(() => {
  for (const pid of new Set(lines().map((line) => line.pid))) {
    try {
      process.kill(pid, 'SIGKILL')
    } catch {
      // Ended by itself.
    }
  }
  rmSync(folder, { recursive: true, force: true })
})

function start(...args: string[]): ChildProcess {
  const env = { ...process.env, TMPDIR: folder }
  return spawn(process.execPath, [PROGRAM, userData, ...args], { cwd: folder, env, stdio: 'inherit' })
}

function lines(): Line[] {
  if (!existsSync(`${userData}.log`)) return []
  return readFileSync(`${userData}.log`, 'utf8')
    .trim()
    .split('\n')
    .map((line) => JSON.parse(line) as Line)
}

const of = (event: string) => lines().filter((line) => line.event === event)
const until = (check: () => void) => vi.waitFor(check, { interval: 20 })

it('lets exactly one of several racing starts win, which gets the arguments of the others', async () => {
  for (const name of ['a', 'b', 'c', 'd', 'e']) start(name)
  await until(() => expect(of('refused')).toHaveLength(4))
  expect(of('first')).toHaveLength(1)
  const arrived = of('second start')
  expect(arrived).toHaveLength(4)
  expect(arrived.every((line) => line.cwd === folder && line.args?.[0] === userData)).toBe(true)
  expect(new Set(arrived.map((line) => line.args?.[1])).size).toBe(4)
})

it('takes over after a crash, also when two starts race for it', async () => {
  const crashed = start()
  await until(() => expect(of('first')).toHaveLength(1))
  crashed.kill('SIGKILL')
  await until(() => expect(crashed.signalCode).toBe('SIGKILL'))
  expect(existsSync(path.join(userData, 'SingletonLock'))).toBe(true)

  start('x')
  start('y')
  await until(() => expect(of('refused')).toHaveLength(1))
  expect(of('first')).toHaveLength(2)
})

it.skipIf(process.platform === 'win32')('leaves the lock of a browser on the same folder alone', async () => {
  const marks = ['SingletonLock', 'SingletonSocket'].map((name) => path.join(userData, name))
  mkdirSync(userData, { recursive: true })
  for (const mark of marks) symlinkSync(`${os.hostname()}-${process.pid}`, mark)
  start()
  await until(() => expect(of('first')).toHaveLength(1))
  start('again')
  await until(() => expect(of('refused')).toHaveLength(1))
  for (const mark of marks) expect(lstatSync(mark).isSymbolicLink()).toBe(true)
  for (const mark of marks) rmSync(mark) // The browser has ended; who starts now must still find the first.
  start('later')
  await until(() => expect(of('refused')).toHaveLength(2))
  for (const mark of marks) expect(existsSync(mark)).toBe(false)
})

it('serves a folder whose path is too long for a socket', async () => {
  userData = path.join(folder, 'deep '.repeat(30))
  start()
  await until(() => expect(of('first')).toHaveLength(1))
  start('again')
  await until(() => expect(of('refused')).toHaveLength(1))
  expect(of('second start')).toHaveLength(1)
})

it('starts anew only after the old process has ended, and leaves no mark at the end', async () => {
  start('relaunch')
  await until(() => expect(of('first')).toHaveLength(2))
  expect(lines().map((line) => line.event)).toEqual(['first', 'ended', 'first'])
  await until(() => expect(readdirSync(userData)).toEqual([]))
})
