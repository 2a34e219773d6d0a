import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  rmSync,
  statSync,
  symlinkSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import path from 'node:path'

import { app as runtime } from '@runtime'
import { afterEach, beforeEach, describe, expect, it } from 'vitest'

import type { RelocationProgress } from '@shared/ipc/userData'
import { testApp, type TestApp } from '@tests/support/testApp'

import { application } from '../../../core/application'
import { bootConfigService } from '../../../core/bootConfig'
import { setRunMode } from '../../../core/platform'
import { assertModeFits } from './checks'
import { inspectUserDataRelocationTarget, requestUserDataRelocation } from './request'
import { relocate } from './runUserDataRelocation'
import { readUserDataRelocationState, type RelocationRequest } from './storedRequest'

/** Another disk than the one for temporary files, where there is one. */
const OTHER_DISK = '/dev/shm'

let app: TestApp<{}>
let userData: string
beforeEach(async () => {
  app = await testApp({ services: {} })
  userData = application.getPath('app.userdata')
  put('userData/version.log', '1.0.0')
})
afterEach(() => app.stop())

const inFolder = (...names: string[]) => path.resolve(app.folder, ...names)

function put(name: string, text = ''): void {
  mkdirSync(path.dirname(inFolder(name)), { recursive: true })
  writeFileSync(inFolder(name), text)
}

describe('a folder for the data', () => {
  it.each<[place: string, answer: string | { valid: true; target: string; targetEmpty: boolean }]>([
    ['userData', 'same_path'],
    ['userData/inside', 'target_inside_source'],
    ['.', 'target_contains_source'],
    ['link', 'same_path'],
    ['link/inside', 'target_inside_source'],
    ['linkAbove', 'target_contains_source'],
    ['/', 'target_root'],
    ['home', 'target_protected'],
    ['home/.zentristudio/data', 'target_protected'],
    ['documents', 'target_protected'],
    ['documents/data', { valid: true, target: 'documents/data', targetEmpty: true }],
    ['file', 'target_not_directory'],
    ['file/data', 'target_parent_unwritable'],
    ['dangling', 'target_parent_unwritable'],
    ['running', 'target_in_use'],
    ['earlier', { valid: true, target: 'earlier', targetEmpty: false }],
    // A person's files are no data of ours, and keep to themselves.
    ['full', { valid: true, target: 'full/Vorelith 2', targetEmpty: true }],
    ['not/yet/there', { valid: true, target: 'not/yet/there', targetEmpty: true }],
  ])('%s: %o', async (place, answer) => {
    put('file')
    put('running/SingletonLock')
    put('full/photo.jpg')
    put('full/Vorelith/letter.txt')
    put('earlier/version.log')
    symlinkSync(userData, inFolder('link'))
    symlinkSync(app.folder, inFolder('linkAbove'))
    symlinkSync('/nowhere', inFolder('dangling'))
    expect(await inspectUserDataRelocationTarget(inFolder(place))).toEqual(
      typeof answer === 'string'
        ? { valid: false, reason: answer }
        : { ...answer, target: inFolder(answer.target) },
    )
  })

  it.runIf(process.platform === 'linux')('is no system folder, but may lie deep in one', async () => {
    expect(await inspectUserDataRelocationTarget('/usr')).toEqual({
      valid: false,
      reason: 'target_protected',
    })
    expect(await inspectUserDataRelocationTarget('/usr/local/data')).not.toMatchObject({
      reason: 'target_protected',
    })
  })

  it.runIf(existsSync(OTHER_DISK))('is no root of a disk when a copy must take its place', async () => {
    await expect(assertModeFits(true, OTHER_DISK, { exists: true, isEmpty: true })).rejects.toMatchObject({
      reason: 'target_parent_unwritable',
    })
  })
})

describe('a request', () => {
  it.each([
    ['full', true, 'target_not_empty'],
    ['full', false, 'target_not_empty'],
    ['missing', false, 'target_missing'],
    ['userData/inside', true, 'target_inside_source'],
  ])('for "%s" (copy: %s) is refused as %s, and nothing is stored', async (place, copy, reason) => {
    put('full/photo.jpg')
    await expect(requestUserDataRelocation(inFolder(place), copy)).rejects.toMatchObject({ reason })
    expect(bootConfigService.get('temp.user_data_relocation')).toBeNull()
  })

  it('waits for the next start, is none of a development run, and is dropped when the data are elsewhere', async () => {
    await requestUserDataRelocation(inFolder('new'), true)
    const request = { status: 'pending', from: userData, to: inFolder('new'), copy: true }
    expect(readUserDataRelocationState()).toMatchObject(request)

    setRunMode('development')
    expect(readUserDataRelocationState()).toBeUndefined()
    setRunMode('packaged')
    expect(readUserDataRelocationState()).toMatchObject(request)

    runtime.setPath('userData', inFolder('other'))
    application.initPathRegistry()
    expect(readUserDataRelocationState()).toBeUndefined()
    expect(bootConfigService.get('temp.user_data_relocation')).toBeNull()
  })

  it('is not kept in memory when it cannot be stored', async () => {
    rmSync(inFolder('home/.zentristudio'), { recursive: true, force: true })
    put('home/.zentristudio')
    await expect(requestUserDataRelocation(inFolder('new'), true)).rejects.toThrow(/EEXIST|ENOTDIR/)
    expect(bootConfigService.get('temp.user_data_relocation')).toBeNull()
    rmSync(inFolder('home/.zentristudio'))
  })
})

describe('a move', () => {
  async function move(to: string, copy = true): Promise<RelocationProgress[]> {
    const steps: RelocationProgress[] = []
    const request: RelocationRequest = {
      status: 'pending',
      taskId: crypto.randomUUID(),
      from: userData,
      to,
      copy,
    }
    await relocate(request, (progress) => steps.push(progress))
    return steps
  }
  const inUse = () => Object.values(bootConfigService.get('app.user_data_path'))

  it('tells its steps and keeps content, times, permissions and links', async () => {
    const time = new Date('2020-02-02T02:02:02Z')
    put('userData/Data/Notes/old.md', 'old note')
    utimesSync(inFolder('userData/Data/Notes/old.md'), time, time)
    put('userData/Data/Workspaces/cache/module', 'read-only')
    chmodSync(inFolder('userData/Data/Workspaces/cache'), 0o555)
    put('outside/photo.jpg', 'photo')
    put('userData/SingletonLock')
    const links = {
      absolute: [inFolder('userData/Data/Notes'), inFolder('new/Data/Notes')],
      relative: ['Data/Notes/old.md', 'Data/Notes/old.md'],
      dangling: ['Data/gone', 'Data/gone'],
      outside: [inFolder('outside/photo.jpg'), inFolder('outside/photo.jpg')],
      relativeOutside: ['../outside/photo.jpg', inFolder('outside/photo.jpg')],
      relativeAround: ['../userData/version.log', 'version.log'],
      circle: ['circle', 'circle'],
    }
    for (const [name, [text]] of Object.entries(links)) symlinkSync(text!, inFolder('userData', name))

    const steps = await move(inFolder('new'))
    expect([...new Set(steps.map(({ stage }) => stage))]).toEqual([
      'preparing',
      'copying',
      'committing',
      'completed',
    ])
    expect(inUse()).toEqual([inFolder('new')])
    expect(readFileSync(inFolder('new/Data/Notes/old.md'), 'utf8')).toBe('old note')
    expect(statSync(inFolder('new/Data/Notes/old.md')).mtime).toEqual(time)
    expect(statSync(inFolder('new/Data/Workspaces/cache')).mode & 0o777).toBe(0o555)
    for (const [name, [, text]] of Object.entries(links)) {
      if (name === 'relativeAround') continue
      expect(readlinkSync(inFolder('new', name)), name).toBe(text)
    }
    expect(readFileSync(inFolder('new/relativeAround'), 'utf8')).toBe('1.0.0')
    expect(existsSync(inFolder('new/SingletonLock'))).toBe(false)
    // Nobody but root could remove what they hold.
    for (const name of ['userData', 'new']) chmodSync(inFolder(name, 'Data/Workspaces/cache'), 0o755)
  })

  it.runIf(existsSync(OTHER_DISK))('reaches another disk', async () => {
    const disk = mkdtempSync(path.join(OTHER_DISK, 'vorelith-'))
    try {
      await move(path.join(disk, 'data'))
      expect(readFileSync(path.join(disk, 'data/version.log'), 'utf8')).toBe('1.0.0')
      expect(readdirSync(disk)).toEqual(['data'])
    } finally {
      rmSync(disk, { recursive: true })
    }
  })

  it('does not begin without the space for it', async () => {
    put('userData/Models/embedding/model')
    truncateSync(inFolder('userData/Models/embedding/model'), 15e12) // All holes: it takes no space itself.
    const steps = await move(inFolder('new'))
    expect(steps.at(-1)).toMatchObject({
      stage: 'failed',
      error: expect.stringMatching(
        /^There is not enough free space on the disk: [\d,.]+ GB are needed, [\d,.]+ .B are free/,
      ),
    })
    expect(inUse()).toEqual([])
    expect(existsSync(inFolder('new'))).toBe(false)
    expect(bootConfigService.get('temp.user_data_relocation')).toMatchObject({ status: 'failed' })
  })

  it('to a folder with data takes these as they are', async () => {
    put('full/version.log', '0.9.0')
    await move(inFolder('full'), false)
    expect(inUse()).toEqual([inFolder('full')])
    expect(readdirSync(inFolder('full'))).toEqual(['version.log'])
  })
})
