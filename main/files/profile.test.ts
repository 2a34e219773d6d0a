import { existsSync } from 'node:fs'

import { afterEach, beforeEach, expect, it, vi } from 'vitest'

import { CacheService } from '@main/data/CacheService'
import { DbService } from '@main/data/db/DbService'
import { PreferenceService } from '@main/data/PreferenceService'
import { avatarStoredId } from '@shared/data/file'
import type { LogoImageInput } from '@shared/ipc/logo'
import { testApp, type TestApp } from '@tests/support/testApp'

import { fileEntryService } from '../data/file/FileEntryService'
import { providerService } from '../data/provider/ProviderService'
import { JobManager } from '../services/jobs/JobManager'
import { PowerService } from '../services/power/PowerService'
import { SchedulerService } from '../services/scheduler/SchedulerService'
import { FileManager } from './FileManager'
import { logoHandlers } from './logoHandlers'
import { profileHandlers } from './profileHandlers'

const services = {
  DbService,
  CacheService,
  PreferenceService,
  SchedulerService,
  PowerService,
  JobManager,
  FileManager,
}
let app: TestApp<typeof services>
const setAvatar = async (input: Parameters<(typeof profileHandlers)['profile.set_avatar']>[0]) =>
  profileHandlers['profile.set_avatar'](input, { senderId: null })
const picture = (content: string) => {
  return { kind: 'image', data: new Uint8Array(Buffer.from(`RIFF1234WEBP${content}`)) } as const
}
const file = () =>
  app.get('FileManager').getPhysicalPath(avatarStoredId(app.get('PreferenceService').get('app.user.avatar'))!)

beforeEach(async () => {
  app = await testApp({ services })
})
afterEach(async () => {
  vi.restoreAllMocks()
  await app.stop()
})

it('keeps one picture of the person, and none beside an emoji', async () => {
  await setAvatar(picture('first'))
  const first = file()
  await setAvatar(picture('second'))
  const second = file()
  expect([first, second].map((path) => existsSync(path))).toEqual([false, true])
  await setAvatar({ kind: 'emoji', emoji: '🦊' })
  expect(app.get('PreferenceService').get('app.user.avatar')).toBe('🦊')
  expect(existsSync(second)).toBe(false)
})

it('leaves no file behind when the picture can not be stored as the avatar', async () => {
  vi.spyOn(app.get('PreferenceService'), 'set').mockRejectedValue(new Error('locked'))
  const created = vi.spyOn(app.get('FileManager'), 'createInternalEntry')
  await expect(setAvatar(picture('lost'))).rejects.toThrow('locked')
  const { id } = await created.mock.results[0]!.value
  expect(() => app.get('FileManager').getById(id)).toThrow()
})

it('gives a service a logo of its own, and keeps no file for one of the catalogue', async () => {
  providerService.create({ providerId: 'mine', name: 'Mine' })
  const setLogo = async (image: LogoImageInput) => {
    await logoHandlers['provider.set_logo']({ providerId: 'mine', image }, { senderId: null })
    return providerService.getByProviderId('mine')
  }
  const { logoSrc } = await setLogo(picture('logo'))
  expect(existsSync(new URL(logoSrc!))).toBe(true)
  expect(await setLogo({ kind: 'key', key: 'icon:tea' })).toMatchObject({ logo: 'icon:tea' })
  expect(fileEntryService.findMany()).toHaveLength(1)
  await expect(
    logoHandlers['provider.set_logo']({ providerId: 'nobody', image: picture('lost') }, { senderId: null }),
  ).rejects.toThrow()
  expect(fileEntryService.findMany()).toHaveLength(1)
})
