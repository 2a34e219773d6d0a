import { execFile, execFileSync } from 'node:child_process'
import { promisify } from 'node:util'

import { isMac, isWin } from '../../services/core/platform'

/**
 * The system's own place for keys, reached through the programs that come with it. It protects copies of the
 * profile: the keys are not in them.
 *
 * Linux has none here. Its secret service may be missing, or locked and then ask for a password in the middle
 * of the start, and it hands a key to any program of the user, just as the file does.
 */
export interface KeyStore {
  /** Gives the note that `fetch` needs to find the key again. */
  keep(id: string, key: string): Promise<string>
  fetch(id: string, note: string): Promise<string>
  /** For a caller that can't wait. */
  fetchNow(id: string, note: string): string
}

export function systemKeyStore(): KeyStore | undefined {
  if (isMac) return keychain
  if (isWin) return dataProtection
  return undefined
}

const SERVICE = 'Vorelith'

const findInKeychain = (id: string): Command => ({
  program: 'security',
  args: ['find-generic-password', '-s', SERVICE, '-a', id, '-w'],
})

const keychain: KeyStore = {
  async keep(id, key) {
    const input = `add-generic-password -U -s ${SERVICE} -a ${id} -w ${key}\n`
    await run({ program: 'security', args: ['-i'], input })
    return id
  },
  fetch: (id) => run(findInKeychain(id)),
  fetchNow: (id) => runNow(findInKeychain(id)),
}

/** Windows seals a key for the user's account; the note is the sealed key. */
const dataProtection: KeyStore = {
  keep: (_, key) => run(protectedData('Protect', key)),
  fetch: (_, note) => run(protectedData('Unprotect', note)),
  fetchNow: (_, note) => runNow(protectedData('Unprotect', note)),
}

const protectedData = (operation: 'Protect' | 'Unprotect', base64: string): Command => ({
  program: 'powershell.exe',
  args: ['-NoProfile', '-NonInteractive', '-Command', '-'],
  input: [
    'Add-Type -AssemblyName System.Security',
    `$data = [Convert]::FromBase64String('${base64}')`,
    `[Convert]::ToBase64String([Security.Cryptography.ProtectedData]::${operation}($data, $null, 'CurrentUser'))`,
    '',
  ].join('\n'),
})

interface Command {
  program: string
  args: string[]
  /** Keys travel here: the arguments are there for every program to see. */
  input?: string
}

const OPTIONS = { timeout: 10_000, windowsHide: true, encoding: 'utf8' } as const

async function run({ program, args, input }: Command): Promise<string> {
  const running = promisify(execFile)(program, args, OPTIONS)
  // A program that ends without reading says more by its exit code.
  running.child.stdin?.on('error', () => {}).end(input)
  return (await running).stdout.trim()
}

function runNow({ program, args, input }: Command): string {
  return execFileSync(program, args, { ...OPTIONS, input, stdio: 'pipe' }).trim()
}
