import path from 'node:path'

import { isDev, isLinux, isPortable, isWin } from '../platform'
import { scriptFile } from '../scripts'
import { STARTER } from './installation'

/**
 * The command that starts this program, also after updates: a single file if it comes as one, else Node.js with the
 * script.
 */
export function startCommand(): string[] {
  const { APPIMAGE, PORTABLE_EXECUTABLE_FILE } = process.env
  if (isLinux && APPIMAGE) return [APPIMAGE]
  if (isPortable && PORTABLE_EXECUTABLE_FILE) return [PORTABLE_EXECUTABLE_FILE]
  if (STARTER) return [STARTER]
  if (isWin) return [process.execPath, scriptFile('services/app/startHidden')]
  const command = [process.execPath, ...process.execArgv, path.resolve(process.argv[1]!)]
  // Development has other user data, and through them another connection to the running program.
  return isDev && isLinux ? ['env', 'NODE_ENV=development', ...command] : command
}
