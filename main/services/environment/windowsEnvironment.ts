import { execFile } from 'node:child_process'
import path from 'node:path'
import { promisify } from 'node:util'

import { loggerService } from '../core/logger'
import type { Environment } from './binaries'
import { searchPathKeys } from './searchPath'

const logger = loggerService.withContext('ShellEnv')
const run = promisify(execFile)

const SYSTEM_KEY = 'HKLM\\SYSTEM\\CurrentControlSet\\Control\\Session Manager\\Environment'
const USER_KEY = 'HKCU\\Environment'
const REGISTRY_TIMEOUT_MS = 5000

/**
 * A program of Windows itself by its full path: by its name alone, one in the current folder would run instead.
 */
export function windowsProgram(name: string): string {
  return path.join(process.env.SystemRoot ?? 'C:\\Windows', 'System32', name)
}

/** The search path may have changed since our start, for instance by an installer. */
export async function getWindowsEnvironment(from: Environment): Promise<Environment> {
  const env = { ...from }
  const searchPath = await readWindowsRegistryPath(env)
  if (!searchPath) {
    logger.warn('Could not read PATH from Windows registry, keeping process.env PATH')
    return env
  }
  const keys = searchPathKeys(env)
  for (const key of keys.length > 0 ? keys : ['Path']) env[key] = searchPath
  logger.debug('Replaced PATH with fresh registry value')
  return env
}

export async function readWindowsRegistryPath(env: Environment): Promise<string | undefined> {
  const values = await Promise.all([queryRegValue(SYSTEM_KEY, 'Path'), queryRegValue(USER_KEY, 'Path')])
  const found = values.filter(Boolean).join(';')
  return found ? expandWindowsEnvVars(found, env) : undefined
}

/** An empty name stands for the key's default value. */
export async function queryRegValue(key: string, valueName: string): Promise<string | undefined> {
  try {
    const which = valueName ? ['/v', valueName] : ['/ve']
    const { stdout } = await run(windowsProgram('reg.exe'), ['query', key, ...which], {
      timeout: REGISTRY_TIMEOUT_MS,
      windowsHide: true,
    })
    return /REG_(?:EXPAND_)?SZ\s+(.*)/i.exec(stdout)?.[1]?.trim()
  } catch {
    return undefined // There is no such value.
  }
}

/** %NAME% becomes the variable's value, whatever its case; an unknown one stays as it is. */
export function expandWindowsEnvVars(text: string, env: Environment): string {
  const values = new Map(Object.entries(env).map(([name, value]) => [name.toLowerCase(), value]))
  return text.replace(/%([^%]+)%/g, (reference, name: string) => values.get(name.toLowerCase()) ?? reference)
}
