import { existsSync, mkdirSync, readdirSync, symlinkSync, writeFileSync } from 'node:fs'
import path from 'node:path'

import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'

import { testApp, type TestApp } from '@tests/support/testApp'

import { isPathInside } from '../../core/fs'
import { application } from '../../core/application'
import { buildPathMap } from '../../core/paths'

import { runDataReset } from './dataReset'
import * as installation from './installation'
import { isFormerEntry, isOwnEntry, noteEarlierFiles } from './ownEntries'

vi.mock('./installation', { spy: true })

let app: TestApp<{}>
let userData: string
beforeEach(async () => {
  app = await testApp({ services: {} })
  userData = application.getPath('app.userdata')
})
afterEach(() => app.stop())

function put(name: string, text: string): void {
  mkdirSync(path.dirname(path.join(userData, name)), { recursive: true })
  writeFileSync(path.join(userData, name), text)
}

const marker = () => ({
  version: 1,
  status: 'pending',
  requestedAt: new Date().toISOString(),
  canonicalPath: userData,
  operation: 'full_reset',
})

it('knows every place of the user data that the application has a name for', () => {
  const places = Object.values(buildPathMap()).filter((place) => isPathInside(place, userData))
  const isKnown = (place: string): boolean =>
    place !== userData &&
    (isOwnEntry(path.relative(userData, path.dirname(place)), path.basename(place)) ||
      isFormerEntry(path.relative(userData, place)) ||
      isKnown(path.dirname(place)))
  const folders = [userData, path.join(userData, 'Data')]
  expect(places.filter((place) => !folders.includes(place) && !isKnown(place))).toEqual([])
})

describe('a marker that deletes nothing', () => {
  it.each([
    ['is cut off', () => '{"version": 1, "status": "pen'],
    ['asks for something unknown', () => JSON.stringify({ ...marker(), operation: 'everything' })],
    ['lacks its folder', () => JSON.stringify({ ...marker(), canonicalPath: undefined })],
    [
      'came along with a copy of other data',
      () => JSON.stringify({ ...marker(), canonicalPath: '/elsewhere' }),
    ],
  ])('%s', (_, text) => {
    put('version.log', '1.0.0')
    put('data-reset.json', text())
    runDataReset()
    expect(readdirSync(userData).toSorted()).toEqual(['data-reset.json.ignored', 'version.log'])
  })
})

const OURS = [
  'Data/zentri-studio.sqlite',
  'Data/zentri-studio.sqlite-wal',
  'Browser/Default/Cookies',
  'version.log',
]
const ID = '0198c0de-0000-7000-8000-00000000000a'

function reset(): void {
  put('data-reset.json', JSON.stringify(marker()))
  runDataReset()
}

const there = (names: readonly string[]): string[] =>
  names.filter((name) => existsSync(path.join(userData, name)))

it('spares what its owner keeps in the same folder, from before the first start and later', () => {
  const before = [
    'config.json',
    'Cookies for Anna.docx',
    'Data/Files/photo.jpg',
    `Data/Files/${ID}.jpg`,
    'Data/Notes/diary.md',
    'Network/plan.txt',
    'Traces/expedition.gpx',
    'Browser/links.html',
  ]
  const later = [
    'Cookies baked later.docx',
    'agents.db notes.txt',
    'Data/Files/later.jpg',
    'Data/Notes/later.md',
    'Network/later.txt',
    'IndexedDB/later.txt',
    'Local Storage/boxes.txt',
  ]
  for (const name of before) put(name, 'mine')
  noteEarlierFiles(userData)
  const blob = `Data/Files/${ID.replace('a', 'b')}.jpg`
  for (const name of [...later, ...OURS, blob]) put(name, '')

  for (const _ of ['first', 'second']) {
    noteEarlierFiles(userData) // At every start, also when everything here looks like ours.
    reset()
    expect(there([...before, ...later])).toEqual([...before, ...later])
    expect(there([...OURS, blob])).toEqual([])
    for (const name of OURS) put(name, '')
  }
})

it('leaves nothing of its own when its first start was cut off', () => {
  noteEarlierFiles(userData)
  put('Browser/Default/Cookies', '')
  noteEarlierFiles(userData)
  put('Data/Notes/idea.md', '')
  reset()
  expect(there(['Browser', 'Data'])).toEqual([])
})

it('removes what the previous generation left', () => {
  const former = ['config.json', 'Cookies', 'IndexedDB/file__0/1.log', 'Local Storage/leveldb/1.log']
  for (const name of [...former, 'version.log']) put(name, '')
  noteEarlierFiles(userData)
  reset()
  expect(there(former)).toEqual([])
})

it('leaves no key of a service in the home folder, and what the person has there', () => {
  vi.mocked(installation.usesInstalledData).mockReturnValueOnce(true)
  const { 'zentri.home': home, 'zentri.config': config } = buildPathMap()
  // As they were before we changed the settings of a coding tool: its own keys may stand nowhere else.
  const originals = path.join(config, 'coding-tools/claude-code.json')
  for (const file of [path.join(home, 'openclaw/openclaw.json'), originals]) {
    mkdirSync(path.dirname(file), { recursive: true })
    writeFileSync(file, 'a key')
  }
  reset()
  expect([existsSync(path.join(home, 'openclaw')), existsSync(originals)]).toEqual([false, true])
})

it('never touches what lies behind a link', () => {
  const elsewhere = path.join(userData, 'elsewhere')
  for (const name of ['Files', 'Notes', 'Skills']) {
    put(`elsewhere/${name}/${ID}.md`, 'mine')
    if (name === 'Notes') noteEarlierFiles(userData)
    mkdirSync(path.join(userData, 'Data'), { recursive: true })
    symlinkSync(path.join(elsewhere, name), path.join(userData, 'Data', name), 'junction')
  }
  reset()
  expect(readdirSync(elsewhere).flatMap((name) => readdirSync(path.join(elsewhere, name)))).toHaveLength(3)
})
