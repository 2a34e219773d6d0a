import { text } from 'node:stream/consumers'

import { loggerService } from '../../core/logger'
import { getBinaryExecutionEnv } from '../../services/environment/binaries'
import { findExecutableInEnv } from '../../services/environment/executables'
import { crossPlatformSpawn } from '../../services/environment/spawn'

const logger = loggerService.withContext('Ripgrep')

/** The program that ships with the application, else the user's own. */
export async function getRipgrepBinaryPath(): Promise<string> {
  try {
    return (await import('@vscode/ripgrep')).rgPath
  } catch (error) {
    logger.debug('No ripgrep comes with this build', error as Error) // Not every system has one.
  }
  const own = await findExecutableInEnv('rg')
  if (!own) throw new Error('Ripgrep binary not available')
  return own
}

interface RipgrepResult {
  /** 0: found, 1: nothing found, 2: something went wrong, perhaps with a single folder. */
  exitCode: number
  output: string
  errors: string
}

/** Runs it to its end. Reads no settings of the user, since those would change what it finds. */
export async function executeRipgrep(args: readonly string[], signal?: AbortSignal): Promise<RipgrepResult> {
  const env = { ...process.env, ...getBinaryExecutionEnv() }
  const program = await getRipgrepBinaryPath()
  const child = crossPlatformSpawn(program, ['--no-config', ...args], {
    env,
    stdio: ['ignore', 'pipe', 'pipe'],
    signal,
  })
  const ended = new Promise<{ code: number | null; killedBy: NodeJS.Signals | null }>((resolve, reject) => {
    child.once('error', reject)
    child.once('close', (code, killedBy) => resolve({ code, killedBy }))
  })
  const [output, errors, { code, killedBy }] = await Promise.all([
    text(child.stdout!),
    text(child.stderr!),
    ended,
  ])
  if (killedBy) throw new Error(`Ripgrep terminated by signal ${killedBy}: ${errors || output}`)
  return { exitCode: code ?? 0, output, errors }
}

/** The files below a folder, each by its absolute path. Folders that can't be read cost only themselves. */
export async function listFilesWithRipgrep(folder: string, args: readonly string[]): Promise<string[]> {
  const { exitCode, output, errors } = await executeRipgrep(['--files', '--null', ...args, '--', folder])
  if (exitCode >= 2) {
    const message = `Ripgrep failed with exit code ${exitCode}: ${errors || output}`
    if (!output) throw new Error(message)
    logger.debug(message)
  }
  return output.split('\0').filter(Boolean)
}
