import fs from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'

/**
 * For small programs that a test interrupts. FAULT_AT=7 strikes at the seventh change to the file system: FAULT=kill
 * ends the process there, FAULT=fail lets the change fail.
 */
const { FAULT, FAULT_AT } = process.env
let changes = 0

function strike(): void {
  changes += 1
  if (changes !== Number(FAULT_AT)) return
  if (FAULT === 'kill') process.kill(process.pid, 'SIGKILL')
  throw Object.assign(new Error('ENOSPC: no space left on device'), { code: 'ENOSPC' })
}

type Call = (...args: unknown[]) => unknown

function watch(calls: Record<string, Call>, names: string[], isAsync: boolean): void {
  for (const name of names) {
    const original = calls[name]!
    const changesNothing = (flags: unknown) =>
      name.startsWith('open') && (flags === 'r' || flags === undefined)
    calls[name] = (...args) => {
      if (changesNothing(args[1])) return original(...args)
      if (!isAsync) strike()
      return isAsync
        ? Promise.resolve()
            .then(strike)
            .then(() => original(...args))
        : original(...args)
    }
  }
}

const CHANGES = ['mkdir', 'open', 'rename', 'rm', 'rmdir', 'symlink', 'unlink']

/** From now on. */
export function strikeAtChanges(): void {
  watch(fs.promises as never, CHANGES, true)
  watch(fs as never, [...CHANGES.map((name) => `${name}Sync`), 'writeFileSync'], false)
  syncBuiltinESMExports()
}

export const countChanges = (): number => changes
