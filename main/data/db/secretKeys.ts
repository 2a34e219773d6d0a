import { randomBytes } from 'node:crypto'
import { existsSync, readFileSync, renameSync, writeFileSync } from 'node:fs'

type Key = { id: string; bytes: Buffer }

/** A process may open several databases in turn; each adds its keys. */
const keys = new Map<string, Buffer>()
let file: string | undefined
let current: Key | undefined

/** Reads the keys of a database from the file beside it. The first secret creates that file. */
export function loadSecretKeys(keyFile: string): void {
  file = keyFile
  current = undefined
  if (!existsSync(keyFile)) return
  const stored = JSON.parse(readFileSync(keyFile, 'utf8')) as Record<string, string>
  for (const [id, key] of Object.entries(stored)) {
    keys.set(id, Buffer.from(key, 'base64'))
    current ??= { id, bytes: Buffer.from(key, 'base64') }
  }
}

export const findKey = (id: string) => keys.get(id)

export function currentKey(): Key {
  if (current) return current
  if (!file) throw new Error('Open a database before sealing secrets')
  current = { id: randomBytes(4).toString('hex'), bytes: randomBytes(32) }
  keys.set(current.id, current.bytes)
  writeFileSync(`${file}.tmp`, JSON.stringify({ [current.id]: current.bytes.toString('base64') }), {
    mode: 0o600,
  })
  renameSync(`${file}.tmp`, file)
  return current
}
