import { execFile } from 'node:child_process'
import {
  existsSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import os from 'node:os'
import path from 'node:path'

import { afterAll, beforeAll, describe, expect, it } from 'vitest'

import { bundleProgram } from '@tests/support/ownProcess'

/** What a program killed or failing at any of its steps leaves, and what its next start makes of it. */

/** Each test starts the program some fifty times. */
const LONG = 300_000

let folder: string
beforeAll(async () => {
  folder = mkdtempSync(path.join(os.tmpdir(), 'vorelith-interrupted-'))
  await bundleProgram(path.join(import.meta.dirname, 'fixtures/start.ts'), path.join(folder, 'program/dist'))
  writeFileSync(
    path.join(folder, 'program/package.json'),
    '{"productName": "Test", "version": "1.0.0", "type": "module"}',
  )
})
afterAll(() => rmSync(folder, { recursive: true, force: true }))

interface Fault {
  kind: 'kill' | 'fail'
  at: number
}

/** One start of the program in a home folder; answers how many changes it made, or undefined when it was killed. */
async function start(home: string, fault?: Fault): Promise<number | undefined> {
  const { XDG_CONFIG_HOME: _, NODE_ENV: __, ...env } = process.env
  const tmp = path.join(home, 'tmp')
  return new Promise((resolve, reject) => {
    execFile(
      process.execPath,
      [path.join(folder, 'program/dist/start.js')],
      {
        env: {
          ...env,
          HOME: home,
          NODE_COMPILE_CACHE: path.join(folder, 'cache'),
          TMPDIR: tmp,
          ...(fault && { FAULT: fault.kind, FAULT_AT: String(fault.at) }),
        },
      },
      (error, stdout, stderr) => {
        if (error?.signal === 'SIGKILL') resolve(undefined)
        else if (error) reject(new Error(stderr || error.message))
        else resolve(Number(stdout))
      },
    )
  })
}

/** Content by path; links by what they say. */
function contentOf(root: string): Record<string, string> {
  const entries = readdirSync(root, { recursive: true, encoding: 'utf8' }).toSorted()
  return Object.fromEntries(
    entries.map((name) => {
      const place = path.join(root, name)
      const stats = lstatSync(place)
      if (stats.isSymbolicLink()) return [name, `-> ${readlinkSync(place)}`]
      return [name, stats.isDirectory() ? 'folder' : readFileSync(place, 'utf8')]
    }),
  )
}

const PROFILE: Record<string, string> = {
  'Data/zentri-studio.sqlite': 'database',
  'Data/zentri-studio.sqlite-wal': 'log of the database',
  'Data/zentri-studio.sqlite-shm': 'memory of the database',
  'Data/Claude/session.json': 'agent',
  'Data/Files/0198c0de-0000-7000-8000-000000000001': 'file',
  'Browser/Default/Cookies': 'cookies',
  'version.log': '1.0.0',
}
const STRANGERS: Record<string, string> = {
  'photo.jpg': 'photo',
  'Data/letter.txt': 'letter',
}

let homes = 0
function makeHome(files: Record<string, string>): { home: string; userData: string } {
  const home = path.join(folder, `home-${(homes += 1)}`)
  const userData = path.join(home, '.config/zentri-studio')
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(path.dirname(path.join(userData, name)), { recursive: true })
    writeFileSync(path.join(userData, name), text)
  }
  return { home, userData }
}

/** Runs the check for a strike at every single change, some at a time. */
async function atEveryChange(count: number, check: (at: number) => Promise<void>): Promise<void> {
  expect(count).toBeGreaterThan(3)
  const steps = Array.from({ length: count }, (_, index) => index + 1).values()
  const worker = async () => {
    for (const at of steps) await check(at)
  }
  await Promise.all([worker(), worker(), worker(), worker()])
}

describe('a move', { timeout: LONG }, () => {
  function prepare(target: string) {
    const { home, userData } = makeHome(PROFILE)
    const to = path.join(home, 'disk', target)
    mkdirSync(path.join(home, 'disk/empty'), { recursive: true })
    mkdirSync(path.join(home, '.zentristudio'))
    const config = path.join(home, '.zentristudio/boot-config.json')
    const request = { status: 'pending', taskId: crypto.randomUUID(), from: userData, to, copy: true }
    writeFileSync(config, JSON.stringify({ 'temp.user_data_relocation': request }))
    const stored = () => JSON.parse(readFileSync(config, 'utf8')) as Record<string, unknown>
    const inUse = () =>
      Object.values((stored()['app.user_data_path'] as Record<string, string> | undefined) ?? {})[0] ??
      userData
    return { home, userData, to, inUse, stored, disk: path.join(home, 'disk') }
  }

  it.each(['empty', 'new/folder'])(
    'killed at any step, leaves one whole profile in use, and the next start ends it cleanly (%s)',
    async (target) => {
      const count = await start(prepare(target).home)
      await atEveryChange(count!, async (at) => {
        const { home, userData, to, inUse, stored, disk } = prepare(target)
        expect(await start(home, { kind: 'kill', at }), `killed at ${at}`).toBeUndefined()
        expect(contentOf(inUse()), `in use after ${at}`).toMatchObject(PROFILE)
        await start(home)
        expect(stored()).toMatchObject({ 'temp.user_data_relocation': null })
        expect(inUse()).toBe(to)
        expect(contentOf(to), `after ${at}`).toEqual(contentOf(userData))
        expect(readdirSync(disk).toSorted(), `beside the target after ${at}`).toEqual(
          target === 'empty' ? ['empty'] : ['empty', 'new'],
        )
      })
    },
  )

  it.each(['empty', 'new/folder'])('undoes everything when any step fails (%s)', async (target) => {
    const count = await start(prepare(target).home)
    await atEveryChange(count!, async (at) => {
      const { home, userData, inUse, stored, disk } = prepare(target)
      await start(home, { kind: 'fail', at })
      expect(contentOf(userData)).toEqual(contentOf(makeHome(PROFILE).userData))
      if (inUse() !== userData) return // The step was one of those after the end, which only tidy up.
      expect(stored()['temp.user_data_relocation']).toMatchObject({ status: 'failed' })
      expect(contentOf(disk), `after ${at}`).toEqual({ empty: 'folder' })
    })
  })
})

describe('a reset', { timeout: LONG }, () => {
  function prepare(operation: string) {
    const { home, userData } = makeHome({ ...PROFILE, ...STRANGERS })
    const marker = {
      version: 1,
      status: 'pending',
      requestedAt: new Date().toISOString(),
      canonicalPath: userData,
      operation,
    }
    writeFileSync(path.join(userData, 'data-reset.json'), JSON.stringify(marker))
    return { home, userData }
  }

  it('killed at any step, is finished by the next start, and never takes a file of the user', async () => {
    const count = await start(prepare('full_reset').home)
    await atEveryChange(count!, async (at) => {
      const { home, userData } = prepare('full_reset')
      expect(await start(home, { kind: 'kill', at })).toBeUndefined()
      await start(home)
      expect(contentOf(userData), `after ${at}`).toEqual({
        Data: 'folder',
        'earlier-files.json': '[]',
        ...STRANGERS,
      })
    })
  })

  it('of the migrated data alone takes all of them or none', async () => {
    const before = contentOf(makeHome({ ...PROFILE, ...STRANGERS }).userData)
    const after = Object.fromEntries(Object.entries(before).filter(([name]) => !/sqlite|Claude/.test(name)))
    const count = await start(prepare('v1_remigration').home)
    await atEveryChange(count!, async (at) => {
      const killed = prepare('v1_remigration')
      expect(await start(killed.home, { kind: 'kill', at })).toBeUndefined()
      await start(killed.home)
      expect(contentOf(killed.userData), `killed at ${at}`).toEqual(after)

      const failing = prepare('v1_remigration')
      await start(failing.home, { kind: 'fail', at })
      const { 'Data/zentri-studio.sqlite': database, ...rest } = contentOf(failing.userData)
      if (database)
        expect({ 'Data/zentri-studio.sqlite': database, ...rest }, `failed at ${at}`).toEqual(before)
      else expect(existsSync(path.join(failing.userData, 'Data/Claude'))).toBe(false)
    })
  })
})
