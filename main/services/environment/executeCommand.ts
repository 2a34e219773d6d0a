import { execFile, type ExecFileException } from 'node:child_process'
import { promisify } from 'node:util'

import type { Environment } from './binaries'
import { getShellEnv } from './shellEnvironment'

const run = promisify(execFile)

interface CommandOptions {
  /** Default: what the user has in a terminal. */
  env?: Environment
  /** In milliseconds; without one it may run for ever. */
  timeout?: number
  signal?: AbortSignal
}

/** What a program prints. When it fails, the error is what it said about it. */
export async function executeCommand(
  program: string,
  args: readonly string[],
  { env, timeout, signal }: CommandOptions = {},
): Promise<string> {
  try {
    const { stdout } = await run(program, args, {
      env: env ?? (await getShellEnv()),
      timeout,
      signal,
      killSignal: 'SIGKILL',
      windowsHide: true,
    })
    return stdout
  } catch (cause) {
    const { killed, code, stderr } = cause as ExecFileException & { stderr?: string }
    if (killed && !signal?.aborted) throw new Error(`Command timed out after ${timeout}ms`, { cause })
    if (typeof code !== 'number') throw cause
    throw new Error(stderr?.trim() || `Command failed with code ${code}`, { cause })
  }
}
