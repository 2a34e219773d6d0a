import { afterEach, beforeEach, expect, it, type MockInstance, vi } from 'vitest'

import { CacheService } from '@main/data/CacheService'
import { DbService } from '@main/data/db/DbService'
import { PreferenceService } from '@main/data/PreferenceService'
import { SchedulerService } from '@main/services/scheduler/SchedulerService'
import { type TestApp, testApp } from '@tests/support/testApp'

import { AutoBackupService, INITIAL_DELAY_MS } from './AutoBackupService'
import { backupManager, BackupOperationBusyError } from './BackupManager'
import { followBackup, readBackupState } from './backupState'

const services = { CacheService, DbService, PreferenceService, SchedulerService, AutoBackupService }
const HOUR = 60 * 60_000
const STORED = { result: 'backup.zip', cleanupError: null }

let app: TestApp<typeof services>
/** The far end; each test says how it answers. */
let backUpTo: MockInstance<typeof backupManager.backUpTo>
let findLastTime: MockInstance<typeof backupManager.findLastTime>

beforeEach(async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] })
  backUpTo = vi.spyOn(backupManager, 'backUpTo').mockResolvedValue(STORED)
  findLastTime = vi.spyOn(backupManager, 'findLastTime').mockResolvedValue(undefined)
  app = await testApp({ services })
})
afterEach(async () => {
  await app.stop()
  vi.useRealTimers()
})

const switchOn = (target: 'local' | 's3' | 'webdav' | 'nutstore') =>
  app.get('PreferenceService').setMultiple({
    [`data.backup.${target}.sync_interval`]: 60,
    'data.backup.local.dir': '/backups',
    'data.backup.s3.endpoint': 'https://s3.example.com',
    'data.backup.webdav.host': 'https://dav.example.com',
    'data.backup.nutstore.token': 'token',
    [`data.backup.${target}.auto_sync`]: true,
  })
const targets = () => backUpTo.mock.calls.map(([target]) => target)
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)

it('tries again when a target refuses, and counts the interval from the success', async () => {
  backUpTo.mockRejectedValueOnce(new Error('full')).mockRejectedValueOnce(new Error('full'))
  await switchOn('webdav')
  await pass(INITIAL_DELAY_MS)
  // Nothing is stored yet, whatever was tried.
  expect(readBackupState('webdav')).toEqual({ isRunning: false, lastTime: null, failure: 'full' })
  await pass(7_000 + 17_000)
  expect(readBackupState('webdav')).toEqual({ isRunning: false, lastTime: Date.now(), failure: undefined })
  await pass(HOUR - 1)
  expect(backUpTo).toHaveBeenCalledTimes(3)
  await pass(1)
  expect(backUpTo).toHaveBeenCalledTimes(4)
})

it('gives up after all attempts and keeps the reason until a window has shown it', async () => {
  backUpTo.mockRejectedValue(new Error('full'))
  await switchOn('webdav')
  await pass(INITIAL_DELAY_MS + 7_000 + 17_000 + 37_000)
  const service = app.get('AutoBackupService')
  const [failure] = service.getPendingNotifications()
  expect(failure).toMatchObject({ status: 'failed', errorMessage: 'full' })
  service.acknowledgeNotification('webdav', failure!.id - 1)
  expect(service.getPendingNotifications()).toHaveLength(1)
  service.acknowledgeNotification('webdav', failure!.id)
  expect(service.getPendingNotifications()).toEqual([])
})

it('makes one backup at a time, and the next when that has ended', async () => {
  const first = Promise.withResolvers<typeof STORED>()
  backUpTo.mockReturnValueOnce(first.promise)
  await switchOn('webdav')
  await switchOn('s3')
  await pass(2 * INITIAL_DELAY_MS)
  const meanwhile = targets()
  first.resolve(STORED)
  expect(meanwhile).toEqual(['webdav'])
  await pass(INITIAL_DELAY_MS)
  expect(targets()).toEqual(['webdav', 's3'])
})

it('waits an interval when the user is making a backup, and counts one that the user has made', async () => {
  backUpTo.mockRejectedValueOnce(new BackupOperationBusyError())
  await switchOn('webdav')
  await pass(INITIAL_DELAY_MS)
  await pass(HOUR / 2)
  await followBackup('webdav', () => Promise.resolve(STORED))
  app.get('AutoBackupService').recordManualBackupCompletion('webdav')
  await pass(HOUR - 1)
  expect(backUpTo).toHaveBeenCalledTimes(1)
  await pass(1)
  expect(backUpTo).toHaveBeenCalledTimes(2)
})

it('counts the interval on from the newest backup there, however often the program starts', async () => {
  findLastTime.mockResolvedValue(Date.now() - HOUR / 2)
  await switchOn('webdav')
  await pass(HOUR / 4)
  await app.restart()
  await pass(HOUR / 4 - 1000)
  expect(targets()).toEqual([])
  await pass(INITIAL_DELAY_MS)
  expect(targets()).toEqual(['webdav'])
})

it('breaks off a backup whose target is switched off', async () => {
  backUpTo.mockImplementationOnce(
    (_, { signal } = {}) =>
      new Promise((_, reject) => signal!.addEventListener('abort', () => reject(signal!.reason as Error))),
  )
  await switchOn('webdav')
  await pass(INITIAL_DELAY_MS)
  await app.get('PreferenceService').set('data.backup.webdav.auto_sync', false)
  await pass(0)
  expect(readBackupState('webdav')).toEqual({ isRunning: false, lastTime: null })
  await pass(2 * HOUR)
  expect(backUpTo).toHaveBeenCalledTimes(1)
})
