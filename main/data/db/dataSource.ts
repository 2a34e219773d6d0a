import type Database from 'better-sqlite3'
import { type AnyColumn, type Placeholder, type SQL, sql } from 'drizzle-orm'

import { foldText } from '@shared/utils/foldText'
import { includesText } from '@shared/utils/searchPattern'

import { application } from '../../core/application'
import type { Db, DbOrTx, Tx } from './DbService'
import { orderHan } from './hanOrder'
import { readPlainRecords } from './plainRecords'

/**
 * What a data service works on. It reaches the database through this alone, and its functions that end in
 * `Tx` take the transaction of their caller; so the same service also runs on a database that is being
 * migrated or restored: `new TopicService(source)`.
 */
export interface DataSource {
  getDb(): Db
  /** Commits when `work` returns; when it throws, nothing was written. */
  withWriteTx<T>(work: (tx: Tx) => T): T
}

export const applicationDatabase: DataSource = {
  getDb: () => application.get('DbService').getDb(),
  withWriteTx: (work) => application.get('DbService').withWriteTx(work),
}

/**
 * Builds the queries of a service the first time a database is asked, and keeps them while it is open: a
 * small query then takes microseconds. They run inside transactions too. An insert or update takes its
 * default ids and times when it is built, so give it placeholders for them.
 */
export function prepareOnce<Queries extends object>(build: (db: DbOrTx) => Queries): (db: DbOrTx) => Queries {
  const prepared = new WeakMap<object, Queries>()
  return (db) => {
    const connection = connectionOf(db)
    let queries = prepared.get(connection)
    if (!queries) {
      queries = build(db)
      Object.values(queries).forEach(readPlainRecords)
      prepared.set(connection, queries)
    }
    return queries
  }
}

/** Binds one value, however many ids there are. */
export function isOneOf(column: AnyColumn, ids: readonly string[] | Placeholder): SQL {
  return sql`${column} in (select value from json_each(${'length' in ids ? JSON.stringify(ids) : ids}))`
}

/** For a placeholder of `isOneOf`. */
export const idList = (ids: Iterable<string>): string => JSON.stringify([...ids])

const withSearch = new WeakSet<object>()

/**
 * Whether a text contains another in any letter case and with any accents, which hardly anybody types into a search:
 * "muller" is in "Müller". SQLite's own LIKE folds only A to Z. An empty text is contained in every other.
 */
export function containsText(db: DbOrTx, column: AnyColumn, text: string | Placeholder): SQL {
  prepareSearch(connectionOf(db))
  return sql`contains_text(${column}, ${text})`
}

/** As people order names; SQLite alone puts "apple" behind "Zebra", and "file10" before "file2". */
export function orderOfNames(db: DbOrTx, column: AnyColumn): SQL {
  prepareSearch(connectionOf(db))
  return sql`order_of_name(${column})`
}

function prepareSearch(connection: Database.Database): void {
  if (withSearch.has(connection)) return
  withSearch.add(connection)
  connection.function('contains_text', { deterministic: true }, (value: string | null, part: string) =>
    Number(includesText(value ?? '', part)),
  )
  connection.function(
    'order_of_name',
    { deterministic: true },
    (name: string) =>
      // The name itself parts those that differ in accents or case alone. The sign before it lets "Notes" come before
      // "Notes 2": it sorts before all others.
      `${orderHan(foldText(name)).replaceAll(/\d+/g, (digits) => digits.padStart(15, '0'))}\0${name}`,
  )
}

/** A database and its transactions share one connection, which the query builder hides from its types. */
function connectionOf(db: DbOrTx): Database.Database {
  return (db as unknown as { session: { client: Database.Database } }).session.client
}
