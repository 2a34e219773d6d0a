import { spawn } from 'node:child_process'

export interface RelaunchOptions {
  execPath?: string
  args?: string[]
}

/** Starts the program anew once this process has ended; the caller ends it. */
export function relaunch({ execPath = process.execPath, args }: RelaunchOptions = {}): void {
  spawn(execPath, args ?? [...process.execArgv, ...process.argv.slice(1)], {
    detached: true,
    stdio: 'ignore',
  }).unref()
}
