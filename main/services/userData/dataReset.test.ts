import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'

import { afterEach, beforeEach, describe, expect, it } from 'vitest'

import { testApp, type TestApp } from '@tests/support/testApp'

import { application } from '../../core/application'
import { buildPathMap } from '../../core/paths'
import { isPathWithin } from '../../core/userDataLocation'
import { runDataReset } from './dataReset'
import { isOwnEntry, noteEarlierFiles } from './ownEntries'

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
  const places = Object.values(buildPathMap()).filter((place) => isPathWithin(place, userData))
  const isKnown = (place: string): boolean =>
    place !== userData &&
    (isOwnEntry(path.relative(userData, path.dirname(place)), path.basename(place)) ||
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

it('leaves what a folder already held when it became the user data, whatever it is called', () => {
  put('Traces/expedition.gpx', 'mine')
  put('Data/Notes/diary.md', 'mine')
  noteEarlierFiles(userData)
  put('Traces/1.json', 'the application')
  put('Data/zentri-studio.sqlite', 'the application')
  put('version.log', '1.0.0')
  noteEarlierFiles(userData) // Coming back later, when everything here looks like ours.

  for (const _ of ['first', 'second']) {
    put('data-reset.json', JSON.stringify(marker()))
    runDataReset()
    expect(readFileSync(path.join(userData, 'Traces/expedition.gpx'), 'utf8')).toBe('mine')
    expect(readFileSync(path.join(userData, 'Data/Notes/diary.md'), 'utf8')).toBe('mine')
    expect(existsSync(path.join(userData, 'Data/zentri-studio.sqlite'))).toBe(false)
    expect(existsSync(path.join(userData, 'version.log'))).toBe(false)
  }
})
