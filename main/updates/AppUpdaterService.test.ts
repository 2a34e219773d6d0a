import { generateKeyPairSync, sign } from 'node:crypto'
import { once } from 'node:events'
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import http from 'node:http'
import type { AddressInfo } from 'node:net'
import path from 'node:path'

import { expect, it, vi } from 'vitest'

import { testApp } from '@tests/support/testApp'
import { CacheService } from '../data/CacheService'
import { DbService } from '../data/db/DbService'
import { PreferenceService } from '../data/PreferenceService'
import { regionService } from '../services/network/regionService'
import { PowerService } from '../services/power/PowerService'
import { SchedulerService } from '../services/scheduler/SchedulerService'
import { WindowManager } from '../services/windows/WindowManager'
import { IpcApiService } from '../core/ipc/IpcApiService'
import { AppUpdaterService } from './AppUpdaterService'
import { systemName } from './release'
import { UpdateClient } from './UpdateClient'

const services = {
  DbService,
  PreferenceService,
  CacheService,
  IpcApiService,
  SchedulerService,
  PowerService,
  WindowManager,
  AppUpdaterService,
}

/** A feed that offers one early version. */
async function serveFeed(version: string) {
  const { publicKey, privateKey } = generateKeyPairSync('ed25519')
  const release = JSON.stringify({
    version,
    channel: 'rc',
    system: systemName(process.platform, process.arch),
    file: 'a.tar.zst',
    size: 1,
    sha512: 'a'.repeat(128),
    date: '2027-01-01',
  })
  const signature = sign(null, Buffer.from(release), privateKey).toString('base64')
  const server = http.createServer((_, response) => response.end(JSON.stringify({ release, signature })))
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const feed = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  const key = publicKey.export({ format: 'der', type: 'spki' }).toString('base64')
  return { source: { feed, publicKey: key }, [Symbol.dispose]: () => void server.close() }
}

it('brings a new version, and leaves it to the person when to use it', async () => {
  using feed = await serveFeed('2.1.0-rc.1')
  using _region = vi.spyOn(regionService, 'getCountry').mockResolvedValue('DE')
  await using app = await testApp({ services })
  const folder = path.join(app.folder, 'installed')
  mkdirSync(path.join(folder, 'versions/2.1.0-rc.1'), { recursive: true }) // It has been brought before.
  writeFileSync(path.join(folder, 'current'), '2.0.0\n')
  const updater = app.get('AppUpdaterService')
  Object.assign(updater, { client: new UpdateClient(feed.source, folder, '2.0.0') })
  const preferences = app.get('PreferenceService')
  await preferences.set('app.dist.auto_update.enabled', true)
  await preferences.set('app.dist.test_plan.enabled', true)
  expect((await updater.checkForUpdates()).updateInfo?.version).toBe('2.1.0-rc.1')
  await app.restart()
  expect(readFileSync(path.join(folder, 'current'), 'utf8')).toBe('2.0.0\n')
})

it('ends a download that is not wanted any more, and says so', async () => {
  using _region = vi.spyOn(regionService, 'getCountry').mockResolvedValue('DE')
  await using app = await testApp({ services })
  using told = vi.spyOn(app.get('IpcApiService'), 'broadcastToType')
  // The settings may stand in a window of their own.
  const events = () => told.mock.calls.filter(([type]) => type === 'SubWindow').map(([, event]) => event)
  const place = vi.fn(async (_release: object, signal: AbortSignal) => {
    await once(signal, 'abort')
    signal.throwIfAborted()
  })
  const find = async (channel: string) => (channel === 'rc' ? { version: '2.1.0-rc.1' } : undefined)
  const updater = app.get('AppUpdaterService')
  Object.assign(updater, { client: { find, place, tidy: async () => {} } })
  const preferences = app.get('PreferenceService')
  await preferences.set('app.dist.test_plan.enabled', true)
  await updater.checkForUpdates()
  expect(events()).toEqual(['app.updater.available'])

  await preferences.set('app.dist.test_plan.enabled', false)
  await vi.waitFor(() => expect(events()).toContain('app.updater.not_available'))
  expect(place.mock.calls[0]![1].aborted).toBe(true)
})
