import os from 'node:os'
import path from 'node:path'

import { askProgram } from '@runtime/desktop/askProgram'

import type { ExternalApp } from '@shared/ipc/system'

import { readOrNull } from '../../core/fs'
import { loggerService } from '../../core/logger'
import { isMac, isWin } from '../../core/platform'
import { queryRegValue } from '../environment/windowsEnvironment'

const logger = loggerService.withContext('ExternalApps')

/** The editors that can open a file by an address. */
const EXTERNAL_APPS: readonly Omit<ExternalApp, 'path'>[] = [
  { id: 'vscode', name: 'Visual Studio Code', protocol: 'vscode://' },
  { id: 'cursor', name: 'Cursor', protocol: 'cursor://' },
  { id: 'zed', name: 'Zed', protocol: 'zed://' },
]

const CACHE_DURATION = 5 * 60_000
let cache: { apps: ExternalApp[]; timestamp: number } | undefined

export const externalAppsService = {
  /** Those that the system would start for an address of theirs. */
  async detectInstalledApps(): Promise<ExternalApp[]> {
    if (cache && Date.now() - cache.timestamp < CACHE_DURATION) return cache.apps
    const found = await Promise.all(EXTERNAL_APPS.map(detect))
    cache = { apps: found.flatMap((app) => app ?? []), timestamp: Date.now() }
    return cache.apps
  },
}

async function detect(app: Omit<ExternalApp, 'path'>): Promise<ExternalApp | undefined> {
  try {
    const scheme = app.protocol.replace('://', '')
    const location = await (isMac ? findOnMac : isWin ? findOnWindows : findOnLinux)(scheme)
    if (!location) return undefined
    logger.info(`Detected ${app.name} at ${location}`)
    return { ...app, path: location }
  } catch (error) {
    logger.debug(`Failed to detect ${app.name}:`, error)
    return undefined
  }
}

const MAC_HANDLER = `function run([scheme]) {
  ObjC.import('AppKit')
  const app = $.NSWorkspace.sharedWorkspace.URLForApplicationToOpenURL($.NSURL.URLWithString(scheme + '://file'))
  return app.isNil() ? '' : ObjC.unwrap(app.path)
}`

async function findOnMac(scheme: string): Promise<string | undefined> {
  return (await askProgram('osascript', ['-l', 'JavaScript', '-e', MAC_HANDLER, scheme])).trim()
}

async function findOnWindows(scheme: string): Promise<string | undefined> {
  return firstWord(await queryRegValue(`HKCR\\${scheme}\\shell\\open\\command`, ''))
}

async function findOnLinux(scheme: string): Promise<string | undefined> {
  const name = (await askProgram('xdg-mime', ['query', 'default', `x-scheme-handler/${scheme}`])).trim()
  if (!name) return undefined
  const { XDG_DATA_HOME, XDG_DATA_DIRS } = process.env
  const folders = [
    XDG_DATA_HOME || path.join(os.homedir(), '.local/share'),
    ...(XDG_DATA_DIRS || '/usr/local/share:/usr/share').split(':'),
  ]
  for (const folder of folders) {
    const entry = await readOrNull(path.join(folder, 'applications', name))
    if (entry !== null) return firstWord(/^Exec=(.*)$/m.exec(entry)?.[1])
  }
  return undefined
}

/** The program of a command line, which stands in quotes when its path has blanks. */
const firstWord = (command = '') => /^\s*(?:"([^"]+)"|(\S+))/.exec(command)?.slice(1).find(Boolean)
