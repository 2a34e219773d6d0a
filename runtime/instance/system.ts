import { execFileSync } from 'node:child_process'
import { readFileSync, rmSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'

import { windowsProgram } from '../desktop/windowsProgram'
import type { SystemPath } from '../types'

const chosen = new Map<SystemPath, string>()

/** `appName` names the folders that belong to the program itself. */
export function getPath(name: SystemPath, appName: string): string {
  return chosen.get(name) ?? defaultPath(name, appName)
}

export function setPath(name: SystemPath, folder: string): void {
  chosen.set(name, folder)
}

/** The system's language, such as "en-US"; "en-NL" for English beside Dutch dates, as macOS says it by itself. */
export function getLocale(): string {
  const locale = firstLanguage() || new Intl.PluralRules().resolvedOptions().locale
  const language = locale === 'und' ? languageOf(process.env) : locale
  const region = regionOfFormats(process.env)
  return region && language.startsWith('en') ? `en-${region}` : language
}

function regionOfFormats({ LC_ALL, LC_TIME }: NodeJS.ProcessEnv): string | undefined {
  return LC_ALL ? undefined : /^[a-z]{2,3}_([A-Z]{2})/.exec(LC_TIME ?? '')?.[1]
}

/** Node.js takes an empty variable for a language; to the system it isn't set, and the next one counts. */
function languageOf({ LC_ALL, LC_MESSAGES, LANG }: NodeJS.ProcessEnv): string {
  const [, language, region] = /^([a-z]{2,3})(?:_([A-Z]{2}))?/.exec(LC_ALL || LC_MESSAGES || LANG || '') ?? []
  if (!language) return 'en-US'
  return region ? `${language}-${region}` : language
}

function firstLanguage(): string | undefined {
  // Programs started from the Finder get no language in their environment.
  if (process.platform === 'darwin' && !process.env.LANG) return firstMacLanguage()
  // Windows tells programs how the person writes dates, which may be in another language.
  if (process.platform === 'win32') return (windowsLanguage ??= readWindowsLanguage())
  return undefined
}

function defaultPath(name: SystemPath, appName: string): string {
  switch (name) {
    case 'home':
      return os.homedir()
    case 'temp':
      return os.tmpdir()
    case 'exe':
      return process.execPath
    case 'appData':
      return appData()
    case 'userData':
      return path.join(getPath('appData', appName), appName)
    case 'sessionData':
      return getPath('userData', appName)
    case 'logs':
      return path.join(getPath('userData', appName), 'logs')
    case 'desktop':
      return userFolder('Desktop', 'XDG_DESKTOP_DIR', 'Desktop')
    case 'documents':
      return userFolder('Documents', 'XDG_DOCUMENTS_DIR', 'Personal')
    case 'pictures':
      return userFolder('Pictures', 'XDG_PICTURES_DIR', 'My Pictures')
    case 'downloads':
      return userFolder('Downloads', 'XDG_DOWNLOAD_DIR', '{374DE290-123F-4565-9164-39C4925E467B}')
  }
}

function appData(): string {
  if (process.platform === 'darwin') return path.join(os.homedir(), 'Library', 'Application Support')
  if (process.platform === 'win32')
    return process.env.APPDATA ?? path.join(os.homedir(), 'AppData', 'Roaming')
  return xdgConfigHome()
}

function xdgConfigHome(): string {
  const named = process.env.XDG_CONFIG_HOME
  return named && path.isAbsolute(named) ? named : path.join(os.homedir(), '.config')
}

/** People move these folders, or their system names them in their own language. */
function userFolder(usual: string, xdgKey: string, registryName: string): string {
  const named =
    process.platform === 'linux'
      ? xdgFolder(xdgKey)
      : process.platform === 'win32' && shellFolder(registryName)
  return named || path.join(os.homedir(), usual)
}

function xdgFolder(key: string): string | undefined {
  const file = path.join(xdgConfigHome(), 'user-dirs.dirs')
  let lines = ''
  try {
    lines = readFileSync(file, 'utf8')
  } catch {
    return undefined // Many systems do without the file.
  }
  const value = new RegExp(`^\\s*${key}="(.*)"\\s*$`, 'm').exec(lines)?.[1]
  const folder = value?.replaceAll(/\\(.)/g, '$1').replace(/^\$HOME(?=\/|$)/, os.homedir())
  // An entry that names the home folder itself means "none".
  return folder && path.isAbsolute(folder) && path.relative(os.homedir(), folder) ? folder : undefined
}

const SHELL_FOLDERS = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\User Shell Folders'

let shellFolders: string[] | undefined

function shellFolder(name: string): string {
  shellFolders ??= exportShellFolders()
  const entry = shellFolders.find((line) => line.startsWith(`"${name}"=`)) ?? ''
  const [, plain, bytes = ''] = /=(?:"(.*)"|hex\(2\):(.*))$/.exec(entry) ?? []
  const value =
    plain?.replaceAll('\\\\', '\\') ??
    Buffer.from(bytes.replaceAll(',', ''), 'hex').toString('utf16le').replace(/\0$/, '')
  return value.replaceAll(/%([^%]+)%/g, (whole, variable: string) => process.env[variable] ?? whole)
}

/** What `reg` prints has lost most names in other letters than English ones; its files hold them. */
function exportShellFolders(): string[] {
  const file = path.join(os.tmpdir(), `shell-folders-${process.pid}.reg`)
  try {
    const options = { stdio: 'ignore', timeout: 3000, windowsHide: true } as const
    execFileSync(windowsProgram('reg.exe'), ['export', SHELL_FOLDERS, file, '/y'], options)
    const longLines = readFileSync(file, 'utf16le').replaceAll(/\\\r?\n\s*/g, '')
    return longLines.split(/\r?\n/)
  } catch {
    return [] // Callers use the usual folders.
  } finally {
    rmSync(file, { force: true })
  }
}

let windowsLanguage: string | undefined

function readWindowsLanguage(): string {
  const args = ['query', 'HKCU\\Control Panel\\Desktop', '/v', 'PreferredUILanguages']
  try {
    const said = execFileSync(windowsProgram('reg.exe'), args, {
      encoding: 'utf8',
      timeout: 3000,
      windowsHide: true,
      stdio: ['ignore', 'pipe', 'ignore'],
    })
    return / REG_MULTI_SZ +([a-z]{2,3}(?:-[A-Za-z\d]+)*)/.exec(said)?.[1] ?? ''
  } catch {
    return '' // The person has never chosen one: callers use the usual value.
  }
}

let macLanguages: string | undefined

function firstMacLanguage(): string | undefined {
  macLanguages ??= readMacLanguages()
  return /[a-z]{2,3}(?:-[A-Za-z]+)*/.exec(macLanguages)?.[0]
}

function readMacLanguages(): string {
  try {
    return execFileSync('defaults', ['read', '-g', 'AppleLanguages'], {
      encoding: 'utf8',
      timeout: 3000,
      stdio: ['ignore', 'pipe', 'ignore'],
    })
  } catch {
    return '' // The setting was never changed: callers use the usual value.
  }
}
