import { randomBytes } from 'node:crypto'
import { existsSync, readFileSync, renameSync } from 'node:fs'

import { atomicWriteFileSync } from '../../core/atomicFiles/atomicWrite'
import { Emitter } from '../../core/lifecycle'
import { loggerService } from '../../core/logger'
import { systemKeyStore, type Answer, type KeyStore } from './keyStore'

/**
 * The keys that seal the secrets of a database. They stand in a file beside it that its owner alone can read.
 * Where the system has a key store, a key moves there, and the file keeps the note that finds it.
 */

const logger = loggerService.withContext('SecretKeys')

interface Key {
  id: string
  /** Absent until the key store has given it. */
  bytes?: Buffer
  /** How the key store finds the key; absent while the file holds it. */
  note?: string
  /** While the store is being asked for it. */
  answer?: Answer
  /** When the store was last asked in vain while somebody waited. */
  missedAt?: number
}

/** A store may be locked, or slow while the system starts. Asking starts a program, so not all the time. */
const ASK_AGAIN_AFTER_MS = 10_000

const returned = new Emitter()
/** Secrets that read as empty can be read now. */
export const onSecretsReturn = returned.event

/** By id. A process may open several databases in turn, and each adds its keys. */
const known = new Map<string, Key>()
let opened: KeyFile | undefined

export function loadSecretKeys(file: string): void {
  opened = new KeyFile(file, systemKeyStore())
}

export function findKey(id: string): Buffer | undefined {
  return opened?.bytesOf(known.get(id))
}

/** The key for new secrets; the first one makes it. */
export function currentKey(): { id: string; bytes: Buffer } {
  if (!opened) throw new Error('Open a database before sealing secrets')
  return opened.current()
}

class KeyFile {
  private keys: Key[]

  constructor(
    private readonly file: string,
    private readonly store: KeyStore | undefined,
  ) {
    this.keys = readKeys(file)
    for (const key of this.keys) {
      known.set(key.id, key)
      void (key.note === undefined ? this.moveToStore(key) : this.fetch(key))
    }
  }

  current(): { id: string; bytes: Buffer } {
    for (const key of this.keys) {
      const bytes = this.bytesOf(key)
      if (bytes) return { id: key.id, bytes }
    }
    const bytes = randomBytes(32)
    const id = randomBytes(4).toString('hex')
    this.add({ id, bytes })
    return { id, bytes }
  }

  add(key: Key): void {
    const keys = [...this.keys.filter(({ id }) => id !== key.id), key]
    // Before anybody uses it: what it seals would be lost with a key that a full disk did not take.
    this.save(keys)
    this.keys = keys
    known.set(key.id, key)
    void this.moveToStore(key)
  }

  keeps = (id: string): boolean => Boolean(this.bytesOf(this.keys.find((key) => key.id === id)))

  bytesOf(key: Key | undefined): Buffer | undefined {
    if (!key || key.bytes || key.note === undefined) return key?.bytes
    if (key.missedAt === undefined) {
      // Somebody needs the secret now.
      try {
        key.bytes = toBytes(this.ask(key)?.receive())
      } catch (error) {
        key.missedAt = Date.now()
        logger.warn(`The key store does not give the key ${key.id}`, (error as Error).message)
      } finally {
        key.answer = undefined
      }
    } else if (Date.now() - key.missedAt >= ASK_AGAIN_AFTER_MS) {
      key.missedAt = Date.now()
      void this.fetch(key)
    }
    return key.bytes
  }

  /** Joins a question that is under way. */
  private ask(key: Key): Answer | undefined {
    return (key.answer ??= this.store?.fetch(key.id, key.note!))
  }

  /** In the background, since starting the store's program takes longer than opening the database. */
  private async fetch(key: Key): Promise<void> {
    try {
      const bytes = toBytes(await this.ask(key)?.arrival)
      if (key.bytes) return
      key.bytes = bytes
      if (key.missedAt !== undefined) returned.fire()
    } catch (error) {
      logger.debug(`The key store did not give the key ${key.id} yet`, (error as Error).message)
    } finally {
      key.answer = undefined
    }
  }

  private async moveToStore(key: Key): Promise<void> {
    if (!this.store || !key.bytes) return
    try {
      const note = await this.store.keep(key.id, key.bytes.toString('base64'))
      // Only a key that comes back again may leave the file.
      if (!toBytes(await this.store.fetch(key.id, note).arrival).equals(key.bytes))
        throw new Error('It gave another key')
      key.note = note
      this.save()
    } catch (error) {
      logger.warn(
        `The key ${key.id} stays in its file, the key store did not take it`,
        (error as Error).message,
      )
    }
  }

  private save(keys = this.keys): void {
    const stored = keys.map(({ id, bytes, note }) =>
      note === undefined ? { id, key: bytes?.toString('base64') } : { id, note },
    )
    atomicWriteFileSync(this.file, JSON.stringify(stored), { mode: 0o600 })
  }
}

function readKeys(file: string): Key[] {
  if (!existsSync(file)) return []
  // A file that can't be read today may be whole: the start fails, and the next one tries again.
  const text = readFileSync(file, 'utf8')
  try {
    const stored = JSON.parse(text) as { id: string; key?: string; note?: string }[]
    return stored.map(({ id, key, note }) => ({
      id,
      note,
      bytes: key === undefined ? undefined : toBytes(key),
    }))
  } catch (error) {
    // Its secrets read as empty until somebody mends it, but nothing else is lost.
    logger.error('The file of the secret keys is damaged and was put aside', (error as Error).message)
    renameSync(file, `${file}.damaged-${Date.now()}`)
    return []
  }
}

function toBytes(base64: string | undefined): Buffer {
  const bytes = Buffer.from(base64 ?? '', 'base64')
  if (bytes.length !== 32) throw new Error('This is no key')
  return bytes
}

// ---- backups ------------------------------------------------------------------------------------------

/** Every key that can be had now. */
export const readableKeys = (): { id: string; bytes: Buffer }[] =>
  [...known.values()].flatMap((key) => {
    const bytes = opened?.bytesOf(key)
    return bytes ? { id: key.id, bytes } : []
  })

/** Whether this profile has the key, wherever else the process may have seen it. */
export const keepsKey = (id: string): boolean => opened?.keeps(id) ?? false

/** Takes a key from elsewhere beside those that are here; new secrets go on using these. */
export function addKey(id: string, bytes: Buffer): void {
  if (!opened) throw new Error('Open a database before adding keys')
  if (!opened.keeps(id)) opened.add({ id, bytes })
}
