import type Database from 'better-sqlite3'

import { isDamage } from '../../db/damagedDatabase'

/** Those that can't be read to their end. One that isn't there is none of them. */
export const findDamagedTables = <Table extends string>(
  database: Database.Database,
  tables: readonly Table[],
): Table[] => tables.filter((table) => !isWhole(database, table))

function isWhole(database: Database.Database, table: string): boolean {
  try {
    if ((database.pragma(`table_info(${table})`) as unknown[]).length > 0) {
      const rows = database.prepare(`SELECT * FROM ${table}`).iterate()
      while (!rows.next().done);
    }
    return true
  } catch (error) {
    if (!isDamage(error)) throw error
    return false
  }
}
