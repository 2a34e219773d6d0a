import Database from 'better-sqlite3'
import { drizzle, type BetterSQLite3Database } from 'drizzle-orm/better-sqlite3'
import { chmodSync, closeSync, mkdirSync, openSync } from 'node:fs'
import { dirname, join } from 'node:path'

import { DIAGNOSTICS_ENABLED } from '../../core/diagnostics'
import { loadSecretKeys } from './secretKeys'
import { reportSlowQueries } from './slowQueries'

export type Db = BetterSQLite3Database & { $client: Database.Database }
export type Tx = Parameters<Parameters<Db['transaction']>[0]>[0]
/** What a data function works on: the database, or the transaction of its caller. */
export type DbOrTx = Db | Tx

/** Opens the database at `file`, creating an empty one when there is none. See migrations.ts for its tables. */
export function openDatabase(file: string): Db {
  makePrivate(file)
  loadSecretKeys(join(dirname(file), 'secret-keys.json'))
  const client = new Database(file)
  try {
    return prepare(client)
  } catch (error) {
    client.close()
    throw error
  }
}

function prepare(client: Database.Database): Db {
  if (DIAGNOSTICS_ENABLED) reportSlowQueries(client)
  client.pragma('journal_mode = WAL')
  client.pragma('synchronous = NORMAL')
  client.pragma('foreign_keys = ON')
  // What is deleted leaves the file, too, and a log that has grown long doesn't keep it for ever.
  client.pragma('secure_delete = ON')
  client.pragma('journal_size_limit = 4194304')
  // Only as a last resort: upkeep.ts folds the log in earlier, and without holding up a write.
  client.pragma('wal_autocheckpoint = 16384')
  return asDb(client)
}

/** For a database that nobody works with, such as a copy. */
export const asDb = (client: Database.Database): Db => drizzle(client, { casing: 'snake_case' })

/** SQLite gives its log files the permissions of the database, so this one file decides for all. */
function makePrivate(file: string): void {
  mkdirSync(dirname(file), { recursive: true })
  closeSync(openSync(file, 'a', 0o600))
  chmodSync(file, 0o600)
}
