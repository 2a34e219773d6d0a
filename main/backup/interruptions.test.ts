import { execFile } from 'node:child_process'
import {
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import os from 'node:os'
import path from 'node:path'

import Database from 'better-sqlite3'
import { afterAll, beforeAll, expect, it } from 'vitest'

import { application } from '@main/core/application'
import { CacheService } from '@main/data/CacheService'
import { DbService } from '@main/data/db/DbService'
import { PreferenceService } from '@main/data/PreferenceService'
import { bundleProgram } from '@tests/support/ownProcess'
import { testApp } from '@tests/support/testApp'

import { backUpIntoFolder, backupManager } from './BackupManager'

const OUT_DIR = path.resolve(import.meta.dirname, '../../dist/restoreTest')
let folder: string
/** A profile whose next start takes over a backup. */
let staged: string

/** What a person would see: a setting out of the database, and files. One of their folders is new altogether. */
const OLD = { name: 'Old', files: { 'Notes/both.md': 'old', 'Notes/old.md': 'only old' } }
const NEW = { name: 'New', files: { 'Notes/both.md': 'new', 'Notes/new.md': 'only new', 'Skills/a.md': 'a' } }
const FOLDERS = ['Notes', 'Skills']

beforeAll(async () => {
  folder = mkdtempSync(path.join(os.tmpdir(), 'vorelith-restores-'))
  staged = path.join(folder, 'staged')
  await bundleProgram(path.join(import.meta.dirname, 'fixtures/start.ts'), OUT_DIR)
  await using app = await testApp({ services: { CacheService, DbService, PreferenceService } })
  const become = async ({ name, files }: typeof OLD | typeof NEW) => {
    await app.get('PreferenceService').set('app.user.name', name)
    const data = application.getPath('app.userdata.data')
    for (const place of FOLDERS) rmSync(path.join(data, place), { recursive: true, force: true })
    for (const [file, text] of Object.entries(files)) {
      mkdirSync(path.dirname(path.join(data, file)), { recursive: true })
      writeFileSync(path.join(data, file), text)
    }
  }
  await become(NEW)
  const { result } = await backUpIntoFolder(folder, 'backup', false)
  await become(OLD)
  await backupManager.restore({ path: result })
  await app.restart(async () => cpSync(app.folder, staged, { recursive: true }))
})
afterAll(() => {
  rmSync(folder, { recursive: true, force: true })
  rmSync(OUT_DIR, { recursive: true, force: true })
})

interface Fault {
  kind: 'kill' | 'fail'
  at: number
}

/** Answers how many changes the start has made; undefined when it did not get to its end. */
async function start(profile: string, fault?: Fault): Promise<number | undefined> {
  const env = { ...process.env, ...(fault && { FAULT: fault.kind, FAULT_AT: String(fault.at) }) }
  return new Promise((resolve, reject) => {
    execFile(
      process.execPath,
      [path.join(OUT_DIR, 'start.js'), profile],
      { env },
      (error, stdout, stderr) => {
        if (!error) resolve(Number(stdout))
        else if (fault) resolve(undefined)
        else reject(new Error(stderr))
      },
    )
  })
}

function read(profile: string): typeof OLD | typeof NEW {
  const data = path.join(profile, 'userData/Data')
  const database = new Database(path.join(data, 'zentri-studio.sqlite'), { fileMustExist: true })
  const name = database.prepare("SELECT value FROM preference WHERE key = 'app.user.name'").pluck().get()
  database.close()
  const files = FOLDERS.filter((place) => existsSync(path.join(data, place))).flatMap((place) =>
    readdirSync(path.join(data, place)).map((file) => `${place}/${file}`),
  )
  const read = (file: string) => [file, readFileSync(path.join(data, file), 'utf8')]
  return { name: JSON.parse(name as string), files: Object.fromEntries(files.map(read)) }
}

it.each(['kill', 'fail'] as const)(
  'has wholly the old or wholly the new data, whichever step of a restore meets a "%s"',
  async (kind) => {
    const whole = path.join(folder, 'whole')
    cpSync(staged, whole, { recursive: true })
    const count = (await start(whole))!
    expect(read(whole)).toEqual(NEW)
    expect(count).toBeGreaterThan(20)

    const steps = Array.from({ length: count }, (_, index) => index + 1).values()
    const outcomes = new Set<string>()
    const takeTurns = async () => {
      for (const at of steps) {
        const profile = path.join(folder, `${kind}-${at}`)
        cpSync(staged, profile, { recursive: true })
        const ended = await start(profile, { kind, at })
        // Nobody works with the data before a start has got to its end.
        const seen = ended === undefined ? undefined : read(profile)
        await start(profile)
        const after = read(profile)
        expect([OLD, NEW], `${kind} at ${at}`).toContainEqual(after)
        if (seen) expect(after, `seen after ${kind} at ${at}`).toEqual(seen)
        outcomes.add(after.name)
        const left = readdirSync(path.join(profile, 'userData/restore-staging'))
        expect(left, `left after ${kind} at ${at}`).toEqual([])
        rmSync(profile, { recursive: true })
      }
    }
    await Promise.all(Array.from({ length: 4 }, takeTurns))
    expect([...outcomes].toSorted()).toEqual(['New', 'Old'])
    rmSync(whole, { recursive: true })
  },
  300_000,
)
