import type Database from 'better-sqlite3'
import { createHash } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'

import { loggerService } from '../../core/logger'
import type { Db } from './connection'
import { fullTextStatements } from './fullText'
import { keepUnreadSecrets } from './unreadSecrets'

const logger = loggerService.withContext('Migrations')

/** The database was written by a later version of the application, which must not be damaged. */
class NewerDatabaseError extends Error {
  override readonly name = 'NewerDatabaseError'
  constructor() {
    super(
      'Your data was last used with a newer version of the application. Install that version or a later one to open it.',
    )
  }
}

/**
 * Brings the database to the current schema. `folder` holds numbered SQL files; "meta/_journal.json" lists
 * them with their times, by which the database remembers what it has. A file that was released never
 * changes: later schema changes come as new files.
 */
export function applyMigrations(db: Db, folder: string): void {
  const client = db.$client
  const isEnforced = client.pragma('foreign_keys', { simple: true }) === 1
  // A migration may rebuild a table that others refer to.
  client.pragma('foreign_keys = OFF')
  let applied = 0
  try {
    for (const migration of pendingMigrations(client, folder)) {
      applyMigration(client, migration)
      applied += 1
    }
  } finally {
    client.pragma(`foreign_keys = ${isEnforced ? 'ON' : 'OFF'}`)
  }
  // The check reads the whole database, so it waits for a reason.
  if (applied && isEnforced) reportDanglingReferences(client)
  for (const statement of fullTextStatements) client.exec(statement)
  keepUnreadSecrets(client)
}

type Migration = { when: number; sql: string }

function pendingMigrations(client: Database.Database, folder: string): Migration[] {
  client.exec(`CREATE TABLE IF NOT EXISTS __drizzle_migrations
    (id INTEGER PRIMARY KEY, hash TEXT NOT NULL, created_at INTEGER)`)
  const done = new Set(client.prepare('SELECT created_at FROM __drizzle_migrations').pluck().all())
  const journal = JSON.parse(readFileSync(join(folder, 'meta', '_journal.json'), 'utf8')) as {
    entries: { tag: string; when: number }[]
  }
  const known = new Set(journal.entries.map((entry) => entry.when))
  if ([...done].some((when) => !known.has(when as number))) throw new NewerDatabaseError()
  return journal.entries
    .filter((entry) => !done.has(entry.when))
    .map((entry) => ({ when: entry.when, sql: readFileSync(join(folder, `${entry.tag}.sql`), 'utf8') }))
}

/** The file and its record are one transaction: a crash leaves both or neither. */
function applyMigration(client: Database.Database, { when, sql }: Migration): void {
  const hash = createHash('sha256').update(sql).digest('hex')
  client.transaction(() => {
    client.exec(sql)
    client.prepare('INSERT INTO __drizzle_migrations (hash, created_at) VALUES (?, ?)').run(hash, when)
  })()
}

function reportDanglingReferences(client: Database.Database): void {
  const violations = client.pragma('foreign_key_check') as unknown[]
  if (violations.length) logger.error('Migration left dangling foreign key references', violations)
}
