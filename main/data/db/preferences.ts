import { DefaultScope, SECRET_PREFERENCE_KEYS } from '@shared/data/preference'
import { secretsInAddresses } from '@shared/utils/addressSecrets'
import { and, eq, inArray } from 'drizzle-orm'

import { loggerService } from '../../core/logger'
import type { DbOrTx } from './connection'
import { preferenceTable } from './schema'
import { isSealed, openSecret, sealSecret } from './secrets'

const logger = loggerService.withContext('Preferences')

declare const stored: unique symbol
/** The text of a preference as the database holds it; only this file makes one, so no secret slips past. */
export type StoredPreference = string & { readonly [stored]: true }

/** Inserts the value or replaces the one that is there. */
export function writePreference(db: DbOrTx, key: string, value: unknown): void {
  const row = { scope: DefaultScope, key, value: toStored(key, value) }
  db.insert(preferenceTable)
    .values(row)
    .onConflictDoUpdate({
      target: [preferenceTable.scope, preferenceTable.key],
      set: { value: row.value, updatedAt: Date.now() },
    })
    .run()
}

/** Inserts the value where none is stored yet. */
export function insertMissingPreference(db: DbOrTx, key: string, value: unknown): void {
  db.insert(preferenceTable)
    .values({ scope: DefaultScope, key, value: toStored(key, value) })
    .onConflictDoNothing()
    .run()
}

/** Makes some settings in `to` what they are in `from`, another database of this device; secrets stay sealed. */
export function copyPreferences(from: DbOrTx, to: DbOrTx, keys: readonly string[]): void {
  const areMeant = inArray(preferenceTable.key, [...keys])
  to.delete(preferenceTable).where(areMeant).run()
  const rows = from.select().from(preferenceTable).where(areMeant).all()
  if (rows.length > 0) to.insert(preferenceTable).values(rows).run()
}

/** Undefined when nothing is stored, or when it is a secret that can't be opened any more. */
export function readPreference(db: DbOrTx, key: string): unknown {
  const row = db
    .select({ value: preferenceTable.value })
    .from(preferenceTable)
    .where(and(eq(preferenceTable.scope, DefaultScope), eq(preferenceTable.key, key)))
    .get()
  return row && openPreference(key, row.value)
}

/** All that is stored. Secrets stay sealed, for `openPreference` to open when somebody asks for them. */
export function readPreferences(db: DbOrTx): Map<string, StoredPreference | null> {
  const rows = db
    .select({ key: preferenceTable.key, value: preferenceTable.value })
    .from(preferenceTable)
    .where(eq(preferenceTable.scope, DefaultScope))
    .all()
  return new Map(rows.map((row) => [row.key, row.value]))
}

/** Undefined for a secret that can't be opened any more, and for what is damaged. */
export function openPreference(key: string, value: StoredPreference | null): unknown {
  if (value === null) return null
  const text = isSealed(value) ? openSecret(value, placeOf(key)) : value
  if (text === undefined) return undefined
  try {
    return JSON.parse(text)
  } catch {
    logger.error(`The stored value of ${key} is damaged and reads as if there were none`)
    return undefined
  }
}

function toStored(key: string, value: unknown): StoredPreference {
  const text = JSON.stringify(value ?? null)
  // The address of a service may hold its key.
  const isAddress = /^"[a-z][a-z\d+.-]*:\/\/\S+"$/i.test(text)
  // "me:password@host", before somebody notices that "https://" is missing.
  const isLogin = /^"[^\s/:]+:[^\s/\\]\S*@\S+"$/.test(text)
  const isSecret =
    SECRET_PREFERENCE_KEYS.has(key) || isLogin || (isAddress && secretsInAddresses(text).length > 0)
  return (isSecret ? sealSecret(text, placeOf(key)) : text) as StoredPreference
}

const placeOf = (key: string) => `preference.${key}`
