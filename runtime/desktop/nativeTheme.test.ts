import { execFileSync, spawn, spawnSync, type ChildProcess } from 'node:child_process'
import { chmodSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'

import { afterEach, beforeEach, expect, it, vi } from 'vitest'

import { connectDBus } from './dbus'
import { followSystemTheme, nativeTheme } from './nativeTheme'

const canRun = process.platform === 'linux' && !spawnSync('dbus-daemon', ['--version']).error
const folder = mkdtempSync(path.join(os.tmpdir(), 'theme-test-'))
let bus: ChildProcess

beforeEach(async () => {
  if (!canRun) return
  const daemon = spawn('dbus-daemon', ['--session', '--nofork', '--print-address'], { stdio: 'pipe' })
  bus = daemon
  const address = await new Promise<string>((resolve) =>
    daemon.stdout.once('data', (data) => resolve(String(data).trim())),
  )
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', address)
  vi.stubEnv('PATH', `${folder}:${process.env.PATH}`)
})

afterEach(() => {
  vi.unstubAllEnvs()
  bus?.kill()
  rmSync(folder, { recursive: true, force: true })
})

/** A desktop without a settings portal, whose colours GNOME's own settings tell. */
function setSystem(scheme: string): void {
  const gsettings = path.join(folder, 'gsettings')
  writeFileSync(gsettings, `#!/bin/sh\necho "'${scheme}'"\n`)
  chmodSync(gsettings, 0o755)
}

it.runIf(canRun)('follows the system until a side is chosen', async () => {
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

  const nobody = { destination: 'no.body', path: '/', interface: 'no.body', member: 'Ask' }
  await expect((await connectDBus())!.call(nobody, [])).rejects.toThrow('ServiceUnknown')
})
