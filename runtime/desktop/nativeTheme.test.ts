import { execFileSync } from 'node:child_process'
import { chmodSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'

import { beforeAll, expect, it, vi } from 'vitest'

import { startBus, whyNoBus } from '../fixtures/bus'
import { followSystemTheme, nativeTheme } from './nativeTheme'

const folder = mkdtempSync(path.join(os.tmpdir(), 'theme-test-'))

beforeAll(async () => {
  if (whyNoBus) return
  const end = await startBus()
  vi.stubEnv('PATH', `${folder}:${process.env.PATH}`)
  return () => {
    vi.unstubAllEnvs()
    end()
    rmSync(folder, { recursive: true, force: true })
  }
})

/** A desktop without a settings portal, whose colours GNOME's own settings tell. */
function setSystem(scheme: string): void {
  const gsettings = path.join(folder, 'gsettings')
  writeFileSync(gsettings, `#!/bin/sh\necho "'${scheme}'"\n`)
  chmodSync(gsettings, 0o755)
}

it.skipIf(whyNoBus)('follows the system until a side is chosen', async () => {
  setSystem('default')
  await followSystemTheme()
  expect(nativeTheme.shouldUseDarkColors).toBe(false)

  const updates: boolean[] = []
  nativeTheme.onUpdated(() => updates.push(nativeTheme.shouldUseDarkColors))
  setSystem('prefer-dark')
  const signal = ['/org/freedesktop/portal/desktop', 'org.freedesktop.portal.Settings.SettingChanged']
  execFileSync('dbus-send', ['--session', '--type=signal', ...signal, 'string:org.freedesktop.appearance'])
  await vi.waitFor(() => expect(updates).toEqual([true]))

  nativeTheme.source = 'dark'
  nativeTheme.source = 'light'
  nativeTheme.source = 'system'
  expect(updates).toEqual([true, false, true])
})
