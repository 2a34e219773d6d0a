import { askProgram } from '@runtime/desktop/askProgram'
import { windowsProgram } from '@runtime/desktop/windowsProgram'

import { loggerService } from '../../core/logger'
import type { Environment } from './binaries'
import { interpret, toCommand } from './commandInterpreter'
import { searchPathKeys } from './searchPath'

const logger = loggerService.withContext('ShellEnv')

const SYSTEM_KEY = 'HKLM\\SYSTEM\\CurrentControlSet\\Control\\Session Manager\\Environment'
const USER_KEY = 'HKCU\\Environment'

/** The code page of UTF-8. */
const UTF_8 = 65001

/**
 * What a program of Windows prints. By itself it would use the code page of old consoles, and "C:\Users\Jürgen" would
 * come out as no folder at all.
 */
export async function readWindowsProgram(
  name: string,
  args: readonly string[],
  env?: NodeJS.ProcessEnv,
): Promise<string> {
  const useUtf8 = `${toCommand(windowsProgram('chcp.com'), [])} ${UTF_8} >nul`
  const command = toCommand(windowsProgram(name), args)
  return askProgram(...interpret(`${useUtf8} & ${command}`), { env, windowsVerbatimArguments: true })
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

async function readWindowsRegistryPath(env: Environment): Promise<string | undefined> {
  const values = await Promise.all([queryRegValue(SYSTEM_KEY, 'Path'), queryRegValue(USER_KEY, 'Path')])
  const found = values.filter(Boolean).join(';')
  return found ? expandWindowsEnvVars(found, env) : undefined
}

/** An empty name stands for the key's default value. */
export async function queryRegValue(key: string, valueName: string): Promise<string | undefined> {
  try {
    const which = valueName ? ['/v', valueName] : ['/ve']
    const answer = await readWindowsProgram('reg.exe', ['query', key, ...which])
    return /REG_(?:EXPAND_)?SZ\s+(.*)/i.exec(answer)?.[1]?.trim()
  } catch {
    return undefined // There is no such value.
  }
}

/** %NAME% becomes the variable's value, whatever its case; an unknown one stays as it is. */
export function expandWindowsEnvVars(text: string, env: Environment): string {
  const values = new Map(Object.entries(env).map(([name, value]) => [name.toLowerCase(), value]))
  return text.replace(/%([^%]+)%/g, (reference, name: string) => values.get(name.toLowerCase()) ?? reference)
}
