import { once } from 'node:events'
import { Worker } from 'node:worker_threads'

import { powerShellProgram } from '@runtime/desktop/windowsProgram'

import { isMac, isWin } from '../../core/platform'
import { scriptFile } from '../../core/scripts'
import type { KeyStoreAnswer, KeyStoreOrder } from './keyStoreWorker'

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
  fetch(id: string, note: string): Answer
}

/** What the store is about to say. Its program may take a second to start. */
export interface Answer {
  readonly arrival: Promise<string>
  /** For a caller that can't wait: the whole program stands still until the answer is there. */
  receive(): string
}

export function systemKeyStore(): KeyStore | undefined {
  if (isMac) return keychain
  if (isWin) return dataProtection
  return undefined
}

const SERVICE = 'Vorelith'

const keychain: KeyStore = {
  async keep(id, key) {
    const input = `add-generic-password -U -s ${SERVICE} -a ${id} -w ${key}\n`
    await ask({ program: 'security', args: ['-i'], input }).arrival
    return id
  },
  fetch: (id) => ask({ program: 'security', args: ['find-generic-password', '-s', SERVICE, '-a', id, '-w'] }),
}

/** Windows seals a key for the user's account; the note is the sealed key. */
const dataProtection: KeyStore = {
  keep: (_, key) => ask(protectedData('Protect', key)).arrival,
  fetch: (_, note) => ask(protectedData('Unprotect', note)),
}

const protectedData = (operation: 'Protect' | 'Unprotect', base64: string): Command => ({
  program: powerShellProgram(),
  args: ['-NoProfile', '-NonInteractive', '-Command', '-'],
  input: [
    'Add-Type -AssemblyName System.Security',
    `$data = [Convert]::FromBase64String('${base64}')`,
    `[Convert]::ToBase64String([Security.Cryptography.ProtectedData]::${operation}($data, $null, 'CurrentUser'))`,
    '',
  ].join('\n'),
})

type Command = Omit<KeyStoreOrder, 'memory'>

const WORKER = scriptFile('data/db/keyStoreWorker')
const LONGEST_ANSWER = 16 * 1024
/** The worker gives up before this. */
const PATIENCE_MS = 12_000

/** Another thread runs the program, so that an answer on its way can also be awaited while this one stands still. */
function ask(command: Command): Answer {
  const memory = new SharedArrayBuffer(LONGEST_ANSWER)
  const length = new Int32Array(memory, 0, 1)
  const read = () => {
    const text = Buffer.from(new Uint8Array(memory, 4, length[0])).toString()
    const answer = text ? (JSON.parse(text) as KeyStoreAnswer) : { error: 'The key store does not answer' }
    if ('error' in answer) throw new Error(answer.error)
    return answer.output
  }
  const worker = new Worker(WORKER, { workerData: { ...command, memory } satisfies KeyStoreOrder })
  const arrival = once(worker, 'exit').then(read)
  arrival.catch(() => {}) // Who only calls `receive` hears of it there.
  return {
    arrival,
    receive() {
      Atomics.wait(length, 0, 0, PATIENCE_MS)
      return read()
    },
  }
}
