import { mkdirSync, mkdtempSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, describe, expect, it } from 'vitest'

import { openDatabase } from '../../../data/db/connection'
import { applyMigrations } from '../../../data/db/migrations'
import { settleLegacyData } from '../../../data/db/migrationStatus'
import { promptTable } from '../../../data/db/schema'
import { MIGRATIONS } from '../../../data/db/testDatabase'
import { hasV1Data, isNewDatabase } from './oldData'
import { readLegacyEntries, selectLegacyUserData } from './selectLegacyUserData'
import { findUpgradeBlock } from './upgradePath'

let root: string
beforeEach(() => {
  root = mkdtempSync(path.join(os.tmpdir(), 'gate-'))
})
afterEach(() => rmSync(root, { recursive: true }))

/** A folder of user data; `log` is its "version.log". */
function folder(name: string, log: string | undefined, ...entries: string[]): string {
  const place = path.join(root, name)
  mkdirSync(place, { recursive: true })
  for (const entry of entries) mkdirSync(path.join(place, entry), { recursive: true })
  if (log !== undefined) writeFileSync(path.join(place, 'version.log'), log)
  return place
}
const STORES = ['IndexedDB', 'Local Storage/leveldb']

describe('the version that has written the data', () => {
  it.each<[string | undefined, string, RegExp | undefined]>([
    ['1.9.15\n', '0.1.0', undefined],
    ['1.9.12', '0.1.0', undefined],
    ['1.9.11\n', '0.1.0', /version \(1\.9\.11\) is too old.+version 1\.9\.12 first/s],
    ['1.9.12-beta.1\n', '0.1.0', /too old/],
    ['1.9.15\n0.1.0\n0.2.0\n', '0.2.1', undefined], // This generation writes there too.
    ['nonsense\n', '0.1.0', undefined],
    [undefined, '0.1.0', /^Cannot determine your previous/],
    ['1.9.15\n', '3.0.0-beta.1', /^Cannot upgrade directly from 1\.9\.15 to 3\.0\.0-beta\.1/],
  ])('%j, taken over by %s', (log, current, block) => {
    const found = findUpgradeBlock(folder('data', log), current)
    if (block) expect(found).toMatch(block)
    else expect(found).toBeUndefined()
  })
})

describe('old data', () => {
  it('are known by the stores, never by what this generation writes too', () => {
    expect(hasV1Data(folder('new', '0.1.0\n', 'Browser', 'Data'))).toBe(false)
    expect(hasV1Data(folder('old', '1.9.15\n', ...STORES))).toBe(true)
    const other = folder('other', undefined)
    writeFileSync(path.join(other, 'config.json'), '{}')
    expect(hasV1Data(other)).toBe(false)
    writeFileSync(path.join(other, 'config.json'), '{"language":"en-US"}')
    expect(hasV1Data(other)).toBe(true)
  })

  it('are offered until somebody has written something here or has decided', () => {
    const file = path.join(root, 'app.sqlite')
    expect(isNewDatabase(file)).toBe(true)
    const db = openDatabase(file)
    applyMigrations(db, MIGRATIONS)
    db.insert(promptTable).values({ title: 'Own', content: 'Own', orderKey: 'a0' }).run()
    expect(isNewDatabase(file)).toBe(true)
    settleLegacyData(db)
    expect(isNewDatabase(file)).toBe(false)
    db.$client.close()
    writeFileSync(file, '') // For the `DbService`, which tells the person.
    expect(isNewDatabase(file)).toBe(false)
  })
})

describe('where the previous generation kept its data', () => {
  const EXE = '/opt/vorelith'
  const select = (current: string, entries: [executablePath: string, dataPath: string][], currentExe = EXE) =>
    selectLegacyUserData({
      currentUserData: current,
      currentExe,
      currentVersion: '0.1.0',
      entries: entries.map(([executablePath, dataPath]) => ({ executablePath, dataPath })),
    })

  it('is the folder of this very program before all others', () => {
    const [current, own, other] = [
      folder('current', ''),
      folder('own', ''),
      folder('other', '1.9.15', ...STORES),
    ]
    expect(
      select(current, [
        ['/other', other],
        [EXE, own],
      ]),
    ).toEqual({ kind: 'redirect', target: own })
    expect(select(current, [[EXE, current]])).toEqual({ kind: 'default' })
    const missing = path.join(root, 'unplugged')
    expect(
      select(current, [
        ['/other', other],
        [EXE, missing],
      ]),
    ).toEqual({ kind: 'inaccessible', path: missing })
  })

  it('is the one used last that can be taken over', () => {
    const current = folder('current', undefined)
    const tooOld = folder('too old', '1.2.0', ...STORES)
    const [usable, unused] = [folder('usable', '1.9.15', ...STORES), folder('unused', '1.9.15', ...STORES)]
    for (const entry of ['version.log', 'Local Storage/leveldb']) utimesSync(path.join(unused, entry), 1, 1)
    const all: [string, string][] = [
      ['/a', tooOld],
      ['/b', unused],
      ['/c', usable],
    ]
    expect(select(current, all)).toEqual({ kind: 'redirect', target: usable })
    expect(select(current, [['/a', tooOld]])).toEqual({ kind: 'redirect', target: tooOld })
    expect(select(current, all, 'D:\\vorelith-portable.exe')).toEqual({ kind: 'default' })
    expect(select(current, [['/a', '/nowhere']])).toEqual({ kind: 'inaccessible', path: '/nowhere' })
  })

  it('stands in a file of the home folder, as one folder or by program', () => {
    const file = path.join(root, 'config.json')
    const read = (appDataPath: unknown) => {
      writeFileSync(file, JSON.stringify({ appDataPath }))
      return readLegacyEntries(file, EXE)
    }
    expect(read('/data')).toEqual([{ executablePath: EXE, dataPath: '/data' }])
    const entry = { executablePath: '', dataPath: '/data' }
    expect(read([entry, { executablePath: '/b', dataPath: '' }, 7])).toEqual([entry])
    expect(read('')).toEqual([])
    expect(readLegacyEntries(path.join(root, 'none'), EXE)).toEqual([])
  })
})
