import { spawn } from 'node:child_process'

import { reportError } from '../errors'

interface RelaunchOptions {
  execPath?: string
  /** Replaces all arguments of the program, the script included. */
  args?: string[]
}

/** How long a process may take to end before the new one starts regardless; the instance lock decides then. */
const PATIENCE_MS = 60_000

/** Runs in a process of its own: its input ends when the old process does, however that ends. */
const WAIT_THEN_START = `
const { spawn } = require('node:child_process')
const [program, ...args] = process.argv.slice(1)
let started = false
function start() {
  if (started) return
  started = true
  spawn(program, args, { detached: true, stdio: 'ignore' }).on('spawn', () => process.exit())
}
process.stdin.on('end', start).on('error', start).resume()
setTimeout(start, ${PATIENCE_MS})
`

/** Starts the program anew once this process has ended; the caller ends it. */
export function relaunch({ execPath, args }: RelaunchOptions = {}): void {
  const program = [
    execPath ?? process.execPath,
    ...(args ?? [...(execPath ? [] : process.execArgv), ...process.argv.slice(1)]),
  ]
  const waiting = spawn(process.execPath, ['-e', WAIT_THEN_START, '--', ...program], {
    detached: true,
    stdio: ['pipe', 'ignore', 'ignore'],
    windowsHide: true,
  })
  waiting.on('error', (error) => reportError(error, 'starting the program anew'))
  waiting.unref()
}
