import { watch } from 'node:fs'
import os from 'node:os'
import path from 'node:path'

import { Emitter } from '../emitter'
import { reportError } from '../errors'
import type { NativeTheme, ThemeSource } from '../types'
import { askProgram } from './askProgram'
import { connectDBus } from './dbus'
import { windowsProgram } from './windowsProgram'

const events = new Emitter<{ updated: undefined }>()
let systemIsDark = false
let source: ThemeSource = 'system'

const isDark = () => (source === 'system' ? systemIsDark : source === 'dark')

/** Tells listeners only when what they see has changed. */
function change(apply: () => void): void {
  const before = isDark()
  apply()
  if (isDark() !== before) events.emit('updated', undefined)
}

export const nativeTheme: NativeTheme = {
  get shouldUseDarkColors() {
    return isDark()
  },
  get source() {
    return source
  },
  set source(next) {
    change(() => (source = next))
  },
  onUpdated: (listener) => events.on('updated', listener),
}

const doing = 'asking the system whether it is dark'

/** Asks the system and follows its changes; `prepareDesktop` calls it once. */
export async function followSystemTheme(): Promise<void> {
  const system = SYSTEMS[process.platform] ?? linux
  const refresh = async () => {
    try {
      const dark = await system.isDark()
      change(() => (systemIsDark = dark))
    } catch (error) {
      reportError(error, doing)
    }
  }
  await refresh()
  await system.onChange(refresh).catch((error) => reportError(error, doing))
}

interface System {
  isDark(): Promise<boolean>
  onChange(listener: () => void): Promise<void>
}

/** Both systems keep the setting out when it was never changed; the question then fails. */
const answerOf = (program: string, args: string[]): Promise<string> =>
  askProgram(program, args).catch(() => '')

const PORTAL = { path: '/org/freedesktop/portal/desktop', interface: 'org.freedesktop.portal.Settings' }
const PREFERS_DARK = 1
const PREFERS_LIGHT = 2

const linux: System = {
  async isDark() {
    const bus = await connectDBus()
    const target = { ...PORTAL, destination: 'org.freedesktop.portal.Desktop', member: 'Read' }
    const asked = bus?.call(target, 'ss', ['org.freedesktop.appearance', 'color-scheme'])
    const [scheme] = (await asked?.catch(() => null)) ?? [] // Small desktops have no portal.
    if (scheme === PREFERS_DARK || scheme === PREFERS_LIGHT) return scheme === PREFERS_DARK
    const gnome = (key: string) => answerOf('gsettings', ['get', 'org.gnome.desktop.interface', key])
    return (await gnome('color-scheme')).includes('dark') || /-dark'?\s*$/i.test(await gnome('gtk-theme'))
  },
  async onChange(listener) {
    const bus = await connectDBus()
    await bus?.onSignal({ ...PORTAL, member: 'SettingChanged' }, listener)
  },
}

const PREFERENCES = path.join(os.homedir(), 'Library', 'Preferences')

const mac: System = {
  isDark: async () => (await answerOf('defaults', ['read', '-g', 'AppleInterfaceStyle'])).startsWith('Dark'),
  async onChange(listener) {
    const watcher = watch(PREFERENCES, { persistent: false }, (_event, file) => {
      if (file === '.GlobalPreferences.plist') listener()
    })
    watcher.on('error', (error) => reportError(error, doing))
  },
}

const PERSONALIZE = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Themes\\Personalize'
const WINDOWS_PERIOD_MS = 15_000

const windows: System = {
  isDark: async () =>
    / 0x0\s*$/.test(
      await answerOf(windowsProgram('reg.exe'), ['query', PERSONALIZE, '/v', 'AppsUseLightTheme']),
    ),
  async onChange(listener) {
    setInterval(listener, WINDOWS_PERIOD_MS).unref()
  },
}

const SYSTEMS: Partial<Record<NodeJS.Platform, System>> = { darwin: mac, win32: windows }
