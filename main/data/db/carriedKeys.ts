import Database from 'better-sqlite3'
import { createCipheriv, createDecipheriv, randomBytes, scrypt } from 'node:crypto'
import { promisify } from 'node:util'

import type { Db } from './connection'
import { addKey, currentKey, keepsKey, readableKeys } from './secretKeys'
import { openSecret, sealSecret } from './secrets'

/**
 * A copy of the database holds its secrets sealed, and is of no use for them without the keys. Those travel in the
 * copy, sealed in turn with a passphrase of the user.
 */

const CARRIED_KEYS = 'carried_secret_keys'
const PASSPHRASE = 'backup_passphrase'
const PASSPHRASE_PLACE = 'app_state.backup_passphrase'

interface CarriedKeys {
  /** In the clear, so that a device that has them all doesn't ask. */
  ids: string[]
  salt: string
  iv: string
  tag: string
  keys: string
}

// Costs a guess a tenth of a second and 32 MB.
const deriveKey = (passphrase: string, salt: Buffer): Promise<Buffer> =>
  promisify<string, Buffer, number, object, Buffer>(scrypt)(passphrase.normalize(), salt, 32, {
    N: 2 ** 15,
    maxmem: 2 ** 26,
  })

export async function carrySecretKeys(databaseCopy: string, passphrase: string): Promise<void> {
  const keys = readableKeys()
  if (keys.length === 0) return
  const [salt, iv] = [randomBytes(16), randomBytes(12)]
  const cipher = createCipheriv('aes-256-gcm', await deriveKey(passphrase, salt), iv)
  const text = JSON.stringify(keys.map(({ id, bytes }) => ({ id, key: bytes.toString('base64') })))
  const sealed = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()])
  const carried: CarriedKeys = {
    ids: keys.map(({ id }) => id),
    salt: salt.toString('base64'),
    iv: iv.toString('base64'),
    tag: cipher.getAuthTag().toString('base64'),
    keys: sealed.toString('base64'),
  }
  inDatabase(databaseCopy, (database) => {
    // The copy is read again at once, and waiting for the disk would hold up every window.
    database.pragma('synchronous = OFF')
    writeState(database, CARRIED_KEYS, carried)
  })
}

/** Whether the copy brings keys that this device doesn't have. */
export const needsPassphrase = (databaseCopy: string): boolean =>
  inDatabase(databaseCopy, (database) =>
    Boolean(readState<CarriedKeys>(database, CARRIED_KEYS)?.ids.some((id) => !keepsKey(id))),
  )

/** Puts the keys of the copy beside those of this device. False: the passphrase is another one. */
export async function receiveSecretKeys(databaseCopy: string, passphrase: string): Promise<boolean> {
  const carried = inDatabase(databaseCopy, (database) => readState<CarriedKeys>(database, CARRIED_KEYS))
  if (!carried) return true
  const [salt, iv, tag, sealed] = [carried.salt, carried.iv, carried.tag, carried.keys].map((text) =>
    Buffer.from(text, 'base64'),
  ) as [Buffer, Buffer, Buffer, Buffer]
  const decipher = createDecipheriv('aes-256-gcm', await deriveKey(passphrase, salt), iv, {
    authTagLength: 16,
  }).setAuthTag(tag)
  let text: string
  try {
    text = decipher.update(sealed, undefined, 'utf8') + decipher.final('utf8')
  } catch {
    return false // The seal doesn't fit.
  }
  for (const { id, key } of JSON.parse(text) as { id: string; key: string }[]) {
    addKey(id, Buffer.from(key, 'base64'))
  }
  return true
}

/** They have done their work, and a database in use keeps none. */
export const dropCarriedKeys = (databaseCopy: string): void =>
  inDatabase(databaseCopy, (database) => void removeState(database, CARRIED_KEYS))

// ---- where a copy was made ----------------------------------------------------------------------------------

const ORIGIN = 'backup_origin'
const ORIGIN_PLACE = 'app_state.backup_origin'

/** Whoever restores it here can tell that nobody else has made it. */
export const signCopy = (databaseCopy: string): void =>
  inDatabase(databaseCopy, (database) => {
    database.pragma('synchronous = OFF') // As above.
    writeState(database, ORIGIN, { sealed: sealSecret('"here"', ORIGIN_PLACE) })
  })

/** Keys that came with other backups don't count. */
export const isCopyOfHere = (databaseCopy: string): boolean =>
  inDatabase(databaseCopy, (database) => {
    const { sealed = '' } = readState<{ sealed: string }>(database, ORIGIN) ?? {}
    return sealed.startsWith(`sealed:${currentKey().id}:`) && openSecret(sealed, ORIGIN_PLACE) === '"here"'
  })

// ---- the passphrase for backups that nobody watches -----------------------------------------------------

export function readBackupPassphrase({ $client }: Db): string | undefined {
  const sealed = readState<{ sealed: string }>($client, PASSPHRASE)?.sealed
  const text = sealed && openSecret(sealed, PASSPHRASE_PLACE)
  return text ? (JSON.parse(text) as string) : undefined
}

export function writeBackupPassphrase({ $client }: Db, passphrase: string | null): void {
  if (passphrase === null) removeState($client, PASSPHRASE)
  else writeState($client, PASSPHRASE, { sealed: sealSecret(JSON.stringify(passphrase), PASSPHRASE_PLACE) })
}

// ---- rows of app_state ------------------------------------------------------------------------------------

function inDatabase<Result>(file: string, work: (database: Database.Database) => Result): Result {
  const database = new Database(file, { fileMustExist: true })
  try {
    return work(database)
  } finally {
    database.close()
  }
}

function readState<Value>(database: Database.Database, key: string): Value | undefined {
  const stored = database.prepare('SELECT value FROM app_state WHERE key = ?').pluck().get(key)
  return typeof stored === 'string' ? (JSON.parse(stored) as Value) : undefined
}

function writeState(database: Database.Database, key: string, value: object): void {
  database
    .prepare('INSERT OR REPLACE INTO app_state (key, value, created_at, updated_at) VALUES (?, ?, ?, ?)')
    .run(key, JSON.stringify(value), Date.now(), Date.now())
}

const removeState = (database: Database.Database, key: string) =>
  database.prepare('DELETE FROM app_state WHERE key = ?').run(key)
