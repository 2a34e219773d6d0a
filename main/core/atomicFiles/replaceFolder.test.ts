import { execFile } from 'node:child_process'
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'

import { build } from 'vite'
import { afterAll, beforeAll, expect, it } from 'vitest'

import { recoverFolders } from './replaceFolder'

const root = mkdtempSync(path.join(os.tmpdir(), 'replace-folder-'))
const outDir = path.join(root, 'built')

beforeAll(async () => {
  await build({
    configFile: 'vite.main.config.ts',
    logLevel: 'error',
    build: { outDir, rolldownOptions: { input: path.join(import.meta.dirname, 'fixtures/replace.ts') } },
  })
})
afterAll(() => rmSync(root, { recursive: true, force: true }))

const OLD = ['a old', 'below', 'below/b old', 'below/c old']
const NEW = ['a new', 'below', 'below/b new']

/** A parent with a folder that is about to be replaced; `content` lists what people would see of it. */
function prepare({ hasOld = true } = {}) {
  const parent = mkdtempSync(path.join(root, 'case-'))
  const folder = path.join(parent, 'thing')
  if (hasOld) {
    mkdirSync(path.join(folder, 'below'), { recursive: true })
    for (const name of ['a', 'below/b', 'below/c']) writeFileSync(path.join(folder, name), 'old')
  }
  const content = () =>
    readdirSync(folder, { recursive: true, withFileTypes: true })
      .map((entry) => {
        const place = path.join(entry.parentPath, entry.name)
        const name = path.relative(folder, place)
        return entry.isFile() ? `${name} ${readFileSync(place, 'utf8')}` : name
      })
      .toSorted()
  const replace = (fault = {}) =>
    new Promise<{ signal: string | null; stdout: string }>((resolve) => {
      const args = [path.join(outDir, 'replace.js'), folder]
      execFile(process.execPath, args, { env: { ...process.env, ...fault } }, (error, stdout) =>
        resolve({ signal: error?.signal ?? null, stdout }),
      )
    })
  return { parent, content, replace }
}

it('leaves the old folder or the new one, whole, wherever it is interrupted', async () => {
  const whole = prepare()
  const changes = Number((await whole.replace()).stdout)
  expect(whole.content()).toEqual(NEW)
  expect(changes).toBeGreaterThan(7)

  const outcomes = new Set<string>()
  const interrupt = async (FAULT: string, at: number) => {
    const { parent, content, replace } = prepare()
    const { signal } = await replace({ FAULT, FAULT_AT: String(at) })
    expect(signal).toBe(FAULT === 'kill' ? 'SIGKILL' : null)
    // Who has not been killed puts all right at once.
    if (FAULT === 'kill') await recoverFolders(parent)
    const isNew = content()[0] === NEW[0]
    outcomes.add(`${FAULT}: ${isNew ? 'new' : 'old'}`)
    expect([at, content()]).toEqual([at, isNew ? NEW : OLD])
    // What could not be removed goes the next time.
    await recoverFolders(parent)
    expect([at, readdirSync(parent)]).toEqual([at, ['thing']])
  }
  const steps = Array.from({ length: changes }, (_, index) => index + 1)
  for (const fault of ['kill', 'fail']) await Promise.all(steps.map((at) => interrupt(fault, at)))
  expect([...outcomes].toSorted()).toEqual(['fail: new', 'fail: old', 'kill: new', 'kill: old'])
})

it('leaves nothing of a first folder that was interrupted', async () => {
  const { parent, replace } = prepare({ hasOld: false })
  await replace({ FAULT: 'kill', FAULT_AT: '6' })
  expect(readdirSync(parent)).toEqual(['.thing.new'])
  await recoverFolders(parent)
  expect(readdirSync(parent)).toEqual([])
})
