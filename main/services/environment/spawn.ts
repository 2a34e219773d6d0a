import { type ChildProcess, spawn, type SpawnOptions } from 'node:child_process'
import path from 'node:path'
import { pathToFileURL } from 'node:url'

import { isWin } from '../core/platform'
import { PROGRAM_ROOT } from '../core/program'
import { windowsProgram } from './windowsEnvironment'

export type ProgramOptions = Pick<
  SpawnOptions,
  'cwd' | 'env' | 'stdio' | 'detached' | 'windowsHide' | 'signal'
>

/** Starts a program with exactly these arguments, on every system, and never lets a shell read them. */
export function crossPlatformSpawn(
  program: string,
  args: readonly string[],
  options: ProgramOptions = {},
): ChildProcess {
  if (!isWin || !/\.(cmd|bat)$/i.test(program)) return spawn(program, args, options)
  // Only the command interpreter runs such scripts, and it reads its line in a way of its own.
  return spawn(windowsProgram('cmd.exe'), ['/e:ON', '/v:OFF', '/d', '/s', '/c', toBatchLine(program, args)], {
    ...options,
    windowsVerbatimArguments: true,
  })
}

const PRELOAD = path.join(PROGRAM_ROOT, 'main/services/network/proxy/preload.ts')

/** Runs a script on the program's own Node.js. Its requests take the way that ours take. */
export function spawnScript(
  script: string,
  args: readonly string[] = [],
  options: ProgramOptions = {},
): ChildProcess {
  return spawn(process.execPath, ['--import', pathToFileURL(PRELOAD).href, script, ...args], options)
}

/**
 * The line for the command interpreter. It looks at the line twice, once before the script runs and once where the
 * script passes its arguments on; between quotes only "%" and the quote itself mean anything to it.
 */
export function toBatchLine(program: string, args: readonly string[]): string {
  if ([program, ...args].some((text) => /[\r\n\0]/.test(text))) {
    throw new Error('A Windows script takes no argument of several lines')
  }
  return `"${[program, ...args].map(quoteForBatch).join(' ')}"`
}

function quoteForBatch(argument: string): string {
  const quoted = argument
    // Backslashes count as such except before a quote, also the closing one.
    .replace(
      /(\\*)("|$)/g,
      (_, backslashes: string, quote: string) => backslashes.repeat(2) + quote.repeat(2),
    )
    // Names an empty part of a variable that always exists, so that no name of a real one can form.
    .replaceAll('%', '%%cd:~,%')
  return `"${quoted}"`
}
