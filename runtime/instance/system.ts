import os from 'node:os'
import path from 'node:path'

import type { SystemPath } from '../types'

const chosen = new Map<SystemPath, string>()

/** `appName` names the folders that belong to the program itself. */
export function getPath(name: SystemPath, appName: string): string {
  return chosen.get(name) ?? path.join(os.homedir(), '.config', appName)
}

export function setPath(name: SystemPath, folder: string): void {
  chosen.set(name, folder)
}

/** The system's language, such as "en-US". */
export function getLocale(): string {
  return Intl.DateTimeFormat().resolvedOptions().locale
}
