import { existsSync, readlinkSync } from 'node:fs'
import fs from 'node:fs/promises'
import path from 'node:path'

import { askProgram } from '@runtime/desktop/askProgram'

import { loggerService } from '../../core/logger'
import { isWin } from '../../core/platform'
import { type Environment, getBundledGitPath, PROGRAM_FILE } from './binaries'
import { searchPathKeys, splitSearchPath } from './searchPath'
import { getShellEnv } from './shellEnvironment'
import { readWindowsProgram } from './windowsEnvironment'

const logger = loggerService.withContext('Executables')

const COMMAND_NAME = /^[A-Za-z0-9._-]+$/

/** The program as the user would get it in a terminal. Our own Git is the last resort. */
export async function findExecutableInEnv(name: string): Promise<string | undefined> {
  const env = await getShellEnv()
  const bundled = name === 'git' ? getBundledGitPath() : undefined
  const unlessBundled = (file?: string) => (file?.toLowerCase() === bundled?.toLowerCase() ? undefined : file)
  const found = unlessBundled(await findCommandInShellEnv(name, env))
  if (found || !isWin) return found
  return unlessBundled(await findExecutable(name, { env })) ?? (await findViaMise(name, env)) ?? bundled
}

/** The first file of the name on the search path that may be run. */
export async function findCommandInShellEnv(name: string, env: Environment): Promise<string | undefined> {
  if (!COMMAND_NAME.test(name)) return undefined
  const endings = isWin && !PROGRAM_FILE.test(name) ? ['.exe', '.cmd', '.bat'] : ['']
  for (const folder of searchPathKeys(env).flatMap((key) => splitSearchPath(env[key]))) {
    // A relative entry means the current folder, which may hold anything.
    if (!path.isAbsolute(folder)) continue
    for (const ending of endings) {
      const file = path.join(folder, name + ending)
      if (await isRunnable(file)) return file
    }
  }
  return undefined
}

async function isRunnable(file: string): Promise<boolean> {
  try {
    await fs.access(file, fs.constants.X_OK)
    // What comes from the store of Windows is a link that the system alone can follow.
    if (isWin) return !(await fs.lstat(file)).isDirectory() && !leadsToStore(file)
    return (await fs.stat(file)).isFile()
  } catch {
    return false // Not there, or not for us.
  }
}

// ---- Windows --------------------------------------------------------------------------------------------------

interface FindOptions {
  /** Default: ".exe" and ".cmd". */
  extensions?: readonly string[]
  env?: Environment
}

/** Where Git for Windows usually lies. */
export function getCommonGitRoots(): string[] {
  const { ProgramFiles, LOCALAPPDATA } = process.env
  const folders = [
    ProgramFiles,
    process.env['ProgramFiles(x86)'],
    LOCALAPPDATA && path.join(LOCALAPPDATA, 'Programs'),
  ]
  return folders.flatMap((folder) => (folder ? path.join(folder, 'Git') : []))
}

export async function findExecutable(name: string, options: FindOptions = {}): Promise<string | undefined> {
  if (!isWin) return undefined
  const { extensions = ['.exe', '.cmd'], env } = options
  if (name === 'git') {
    const common = getCommonGitRoots().map((root) => path.join(root, 'cmd', 'git.exe'))
    const file = common.find((candidate) => existsSync(candidate))
    if (file) {
      logger.debug(`Found ${name} at common path`, { path: file })
      return file
    }
  }
  const file = (await where(name, env)).find(
    (line) => extensions.some((ending) => line.toLowerCase().endsWith(ending)) && !leadsToStore(line),
  )
  if (file) logger.debug(`Found ${name} via where.exe`, { path: file })
  return file
}

/** Where Python isn't installed, Windows has a link of its name that only opens the store. */
function leadsToStore(file: string): boolean {
  try {
    return path.basename(readlinkSync(file)) === 'AppInstallerPythonRedirector.exe'
  } catch {
    return false // No link.
  }
}

/** The user's own mise may know a program that is on no search path. */
export async function findViaMise(name: string, env: Environment): Promise<string | undefined> {
  if (!isWin || !COMMAND_NAME.test(name)) return undefined
  const mise = await findMiseExecutable(env)
  if (!mise) {
    logger.debug('mise not found, skipping mise fallback')
    return undefined
  }
  let file: string
  try {
    file = (await askProgram(mise, ['which', name], { env })).split('\n')[0]!.trim()
  } catch (error) {
    logger.debug(`mise which ${name} failed`, error)
    return undefined
  }
  if (!path.isAbsolute(file)) logger.debug(`mise which ${name} returned non-absolute path: ${file}`)
  else if (!existsSync(file)) logger.debug(`mise which ${name} returned non-existent path: ${file}`)
  else {
    logger.debug(`Found ${name} via mise`)
    return file
  }
  return undefined
}

async function findMiseExecutable(env: Environment): Promise<string | undefined> {
  if (!isWin) return undefined
  const [file] = await where('mise', env)
  return file?.toLowerCase().endsWith('.exe') ? file : undefined
}

/** where.exe also looks into the current folder, which may hold a program that somebody wants us to run. */
async function where(name: string, env?: Environment): Promise<string[]> {
  try {
    const answer = await readWindowsProgram('where.exe', [name], env)
    const lines = answer.split('\n').map((line) => line.trim())
    return lines.filter((line) => line && !isInCurrentFolder(line))
  } catch (error) {
    const { code } = error as { code?: number | string }
    logger.debug(`where.exe ${name} not found (exit code ${code})`)
    return []
  }
}

function isInCurrentFolder(file: string): boolean {
  const current = process.cwd().toLowerCase()
  const folder = path.dirname(path.resolve(file)).toLowerCase()
  const isInside = folder === current || folder.startsWith(current + path.sep)
  if (isInside) logger.warn('Skipping potentially malicious executable in current directory', { path: file })
  return isInside
}
