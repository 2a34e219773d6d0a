import { spawn } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import os from 'node:os'

import { loggerService } from '../../core/logger'
import { isWin } from '../../core/platform'
import { applyChildProxy, withoutOwnProxy } from '../network/childEnvironment'
import type { Environment } from './binaries'
import { appendZentriToolDirsToPath, mergeBinaryExecutionEnv } from './searchPath'
import { signalGroup } from './signalGroup'
import { getWindowsEnvironment } from './windowsEnvironment'

const logger = loggerService.withContext('ShellEnv')

export const SHELL_ENV_TIMEOUT_MS = 15_000

let cachedEnv: Environment | undefined
let inflight: Promise<Environment> | undefined

/**
 * The environment that the user has in a terminal, with our own tools at hand. A program that was started from the
 * desktop knows little of it itself. Every answer is a copy, and carries the proxy of this moment.
 */
export async function getShellEnv(): Promise<Environment> {
  return extend(await getRawShellEnv())
}

/** The same without our tools, for programs of the user. */
export async function getRawShellEnv(): Promise<Environment> {
  return applyChildProxy({ ...(cachedEnv ?? (await capture())) })
}

/** Asks the shell again, for instance after an installation. */
export async function refreshShellEnv(): Promise<Environment> {
  if (inflight) logger.debug('refreshShellEnv reusing in-flight shell capture instead of re-spawning')
  else cachedEnv = undefined
  return getShellEnv()
}

function capture(): Promise<Environment> {
  inflight ??= fetchShellEnv()
    .then((env) => (cachedEnv = env))
    .finally(() => (inflight = undefined))
  return inflight
}

function extend(env: Environment): Environment {
  appendZentriToolDirsToPath(env)
  return mergeBinaryExecutionEnv(env)
}

// ---- asking the shell -----------------------------------------------------------------------------------------

export async function fetchShellEnv(): Promise<Environment> {
  try {
    return await getLoginShellEnvironment()
  } catch (error) {
    logger.error('Failed to get shell environment, falling back to process.env', { error })
    return ownEnvironment()
  }
}

export function getLoginShellEnvironment(): Promise<Environment> {
  return isWin ? getWindowsEnvironment(ownEnvironment()) : askLoginShell()
}

function ownEnvironment(): Environment {
  return Object.fromEntries(Object.entries(withoutOwnProxy()).map(([name, value = '']) => [name, value]))
}

/** What the profile prints stands before the first mark, what it prints at its end behind the second. */
async function askLoginShell(): Promise<Environment> {
  const shell = process.env.SHELL || os.userInfo().shell || '/bin/sh'
  const mark = randomUUID()
  // Older systems of Apple know no "-0".
  const command = `printf %s ${mark}; /usr/bin/env -0 || /usr/bin/env; printf %s ${mark}`
  // Many people set their variables where only interactive shells look. The C shells take "-l" alone or not at all.
  const flags = /\bt?csh$/.test(shell) ? '-ic' : '-ilc'
  const child = spawn(shell, [flags, command], {
    cwd: os.homedir(),
    env: ownEnvironment(),
    stdio: ['ignore', 'pipe', 'ignore'],
    // An interactive shell would take the terminal from which we were started.
    detached: true,
  })
  const { promise, resolve, reject } = Promise.withResolvers<Environment>()
  const timer = setTimeout(() => {
    if (child.pid) signalGroup(child.pid, 'SIGKILL') // With what it waits for.
    reject(new Error(`${shell} has not answered within ${SHELL_ENV_TIMEOUT_MS} ms`))
  }, SHELL_ENV_TIMEOUT_MS)
  let output = ''
  child.stdout.setEncoding('utf8').on('data', (piece: string) => {
    output += piece
    const [, variables, end] = output.split(mark)
    if (end !== undefined) resolve(parseVariables(variables!))
  })
  child.on('error', reject)
  child.on('close', (code) => reject(new Error(`${shell} ended with code ${code} before it answered`)))
  try {
    return await promise
  } finally {
    clearTimeout(timer)
    child.stdout.destroy()
    child.kill('SIGKILL') // It has nothing more to say, and its profile may have.
  }
}

function parseVariables(text: string): Environment {
  const lines = text.includes('\0') ? text.split('\0') : text.split(/\n(?=\w+=)/)
  const variables = lines.filter((line) => line.includes('='))
  const env = Object.fromEntries(
    variables.map((line) => [line.slice(0, line.indexOf('=')), line.slice(line.indexOf('=') + 1)]),
  )
  delete env._ // The program that printed them.
  return env
}
