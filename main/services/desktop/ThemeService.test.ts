import { expect, it, vi } from 'vitest'

import { nativeTheme } from '@runtime'

import { CacheService } from '@main/data/CacheService'
import { DbService } from '@main/data/db/DbService'
import { PreferenceService } from '@main/data/PreferenceService'
import { testApp } from '@tests/support/testApp'

import { IpcApiService } from '../../core/ipc/IpcApiService'
import { ThemeService } from './ThemeService'

it("makes the desktop's colours follow the setting, and tells the pages", async () => {
  const services = { DbService, CacheService, PreferenceService, IpcApiService, ThemeService }
  await using app = await testApp({ services })
  const preferences = app.get('PreferenceService')
  const broadcast = vi.spyOn(app.get('IpcApiService'), 'broadcast').mockImplementation(() => {})

  await preferences.set('ui.theme_mode', 'dark')
  await preferences.set('ui.theme_mode', 'light')
  expect(nativeTheme.source).toBe('light')
  expect(broadcast.mock.calls).toEqual([
    ['system.native_theme_updated', 'dark'],
    ['system.native_theme_updated', 'light'],
  ])

  await preferences.set('ui.theme_mode', 'sepia' as never)
  await app.restart()
  expect(nativeTheme.source).toBe('system')
  await vi.waitFor(() => expect(app.get('PreferenceService').get('ui.theme_mode')).toBe('system'))
})
