import { spawn } from 'node:child_process'
import { createInterface } from 'node:readline'

import { askProgram } from '@runtime/desktop/askProgram'

import { type Disposable, toDisposable } from '../../core/lifecycle'
import { loggerService } from '../../core/logger'
import { isWin } from '../../core/platform'

const logger = loggerService.withContext('PowerService')

/** A program can't outlive us when it ends with its input; the shell sees to it for those that don't read any. */
const WITH_INPUT = `
  exec 3<&0
  "$@" & program=$!
  { cat <&3 >/dev/null; kill "$program"; } 2>/dev/null &
  wait "$program"`

/** Runs a program that comes with the system until it is disposed or we end, in whatever way. */
export function runBeside(
  program: string,
  args: string[],
  { onLine, onFailure }: { onLine?: (line: string) => void; onFailure?: () => void } = {},
): Disposable {
  const child = isWin
    ? spawn(program, args, { windowsHide: true })
    : spawn('sh', ['-c', WITH_INPUT, 'sh', program, ...args])
  let isWanted = true
  let complaint = ''
  const fail = (reason: string | number | null) => {
    child.stdin.destroy()
    if (!isWanted) return
    isWanted = false
    logger.warn(`The system's program '${program}' has ended`, { reason, complaint })
    onFailure?.()
  }
  createInterface(child.stdout).on('line', (line) => isWanted && onLine?.(line))
  child.stderr.on('data', (text: Buffer) => (complaint = String(text).trim()))
  child.stdin.on('error', () => {}) // It has ended already, which "exit" tells.
  child.on('error', (error) => fail(error.message)).on('exit', fail)
  return toDisposable(() => {
    isWanted = false
    child.stdin.end()
  })
}

/** What a program of the system prints; undefined: it can't say. */
export async function ask(program: string, args: string[]): Promise<string | undefined> {
  try {
    return await askProgram(program, args)
  } catch (error) {
    logger.debug(`'${program}' can't say`, error)
    return undefined
  }
}
