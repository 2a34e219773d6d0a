import { type ChildProcess, spawn, type SpawnOptions } from 'node:child_process'
import { pathToFileURL } from 'node:url'

import { isWin } from '../../core/platform'
import { scriptFile } from '../../core/scripts'
import { interpret, toCommand } from './commandInterpreter'

type ProgramOptions = Pick<
  SpawnOptions,
  'cwd' | 'env' | 'stdio' | 'detached' | 'windowsHide' | 'signal' | 'serialization'
>

/**
 * Starts a program with exactly these arguments, on every system, and never lets a shell read them. On Windows it
 * shows no window unless `windowsHide` is false.
 */
export function crossPlatformSpawn(
  program: string,
  args: readonly string[],
  options: ProgramOptions = {},
): ChildProcess {
  const all = { windowsHide: true, ...options }
  if (!isWin || !/\.(cmd|bat)$/i.test(program)) return spawn(program, args, all)
  // Only the command interpreter runs such scripts, and it reads its line in a way of its own.
  return spawn(...interpret(toCommand(program, args)), { ...all, windowsVerbatimArguments: true })
}

const PRELOAD = scriptFile('services/network/proxy/preload')

/** Runs a script on the program's own Node.js. Its requests take the way that ours take, and trust whom we trust. */
export function spawnScript(
  script: string,
  args: readonly string[] = [],
  options: ProgramOptions = {},
): ChildProcess {
  return crossPlatformSpawn(...toScriptCommand(script, args), options)
}

/** For threads, which start it themselves. */
export const toScriptCommand = (
  script: string,
  args: readonly string[] = [],
): [program: string, args: string[]] => [
  process.execPath,
  ['--use-system-ca', '--import', pathToFileURL(PRELOAD).href, script, ...args],
]
