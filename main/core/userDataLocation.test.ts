import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'

import { app } from '@runtime'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'

import { isPathInside } from './fs'
import { application } from './application'
import { bootConfigService } from './bootConfig'
import { setRunMode } from './platform'
import {
  getMissingUserData,
  getNormalizedExecutablePath,
  pathContainsActiveUserData,
  pathHasSymlinkedOwnedSegment,
  resolveUserDataLocation,
} from './userDataLocation'

let folder: string
const inside = (...parts: string[]): string => path.join(folder, ...parts)

beforeEach(() => {
  folder = realpathSync(mkdtempSync(path.join(os.tmpdir(), 'location-')))
  app.setPath('home', folder)
  app.setPath('appData', folder)
  app.setPath('exe', '/opt/vorelith')
  bootConfigService.useFile(inside('boot-config.json'))
})

afterEach(() => {
  setRunMode('packaged')
  vi.unstubAllEnvs()
  rmSync(folder, { recursive: true })
})

describe('the folder of the user data', () => {
  beforeEach(() => {
    mkdirSync(inside('moved'))
    bootConfigService.set('app.user_data_path', {
      '/opt/vorelith': inside('moved'),
      '/opt/other': inside('elsewhere'),
    })
  })

  it.each([
    ['is where this installation was moved to', () => {}, 'moved'],
    [
      'is the usual one when that is gone',
      () => rmSync(inside('moved'), { recursive: true }),
      'zentri-studio',
    ],
    ['is the usual one for another installation', () => app.setPath('exe', '/opt/third'), 'zentri-studio'],
    [
      'is that of the installed program for a checkout',
      () => app.setPath('exe', '/src/node_modules/.bin/node'),
      'moved',
    ],
    ['is one of its own in development', () => setRunMode('development'), 'zentri-studio-dev'],
  ])('%s', (title, prepare, expected) => {
    prepare()
    resolveUserDataLocation()
    expect(app.getPath('userData')).toBe(inside(expected))
    expect(getMissingUserData()).toBe(title.endsWith('is gone') ? inside('moved') : undefined)
  })

  it('is the one given on the command line before all others', () => {
    resolveUserDataLocation(inside('given'))
    expect(app.getPath('userData')).toBe(inside('given'))
  })

  it.runIf(process.platform === 'linux')('belongs to the folder of an AppImage, whatever its name', () => {
    vi.stubEnv('APPIMAGE', '/apps/Vorelith-2.0.AppImage')
    expect(getNormalizedExecutablePath()).toBe('/apps/zentri-studio.appimage')
  })
})

it.each([
  ['/a/b', '/a/b', true],
  ['/a/b/..x', '/a/b', true],
  ['/a/b/c/../d', '/a/b', true],
  ['/a/bc', '/a/b', false],
  ['/a', '/a/b', false],
])('%s within %s: %s', (target, root, expected) => {
  expect(isPathInside(target, root)).toBe(expected)
})

it('sees the user data through links, and links that lead out of its own folders', async () => {
  mkdirSync(inside('real/profile/Data'), { recursive: true })
  mkdirSync(inside('outside'))
  symlinkSync(inside('real'), inside('link'), 'junction')
  symlinkSync(inside('outside'), inside('real/profile/Data/away'), 'junction')
  app.setPath('userData', inside('real/profile'))
  application.initPathRegistry()

  expect(await pathContainsActiveUserData(inside('link'))).toBe(true)
  expect(await pathContainsActiveUserData(inside('outside'))).toBe(false)
  await expect(pathContainsActiveUserData(inside('missing'))).rejects.toThrow('ENOENT')

  expect(await pathHasSymlinkedOwnedSegment(inside('real/profile/Data'))).toBe(false)
  expect(await pathHasSymlinkedOwnedSegment(inside('real/profile/none/at/all'))).toBe(false)
  expect(await pathHasSymlinkedOwnedSegment(inside('real/profile/Data/away/file'))).toBe(true)
  expect(await pathHasSymlinkedOwnedSegment(inside('outside'))).toBe(true)
})
