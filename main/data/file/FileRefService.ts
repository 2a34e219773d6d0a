import { getTableName, is, type SQL, sql } from 'drizzle-orm'
import { type SQLiteColumn, SQLiteTable } from 'drizzle-orm/sqlite-core'

import { applicationDatabase, type DataSource, isOneOf } from '../db/dataSource'
import type { DbOrTx } from '../db/DbService'
import * as schema from '../db/schema'
import { registerDataService } from '../registry'

/** Counts who uses a file: messages, paintings, logos, jobs. Each of them writes its own references. */
export class FileRefService {
  constructor(private readonly database: DataSource = applicationDatabase) {}

  countPersistentRefsByEntryIdTx(tx: DbOrTx, fileEntryId: string): number {
    return countRefs(tx, [fileEntryId]).get(fileEntryId)!
  }

  countByEntryIds(fileEntryIds: readonly string[]): Map<string, number> {
    return countRefs(this.database.getDb(), fileEntryIds)
  }
}

export const fileRefService = new FileRefService()
registerDataService('FileRefService', fileRefService)

type RefTable = SQLiteTable & { fileEntryId: SQLiteColumn }

/** All that are named so, because the files of a forgotten one would be deleted while they are in use. */
const refTables = Object.values(schema).filter(
  (value): value is RefTable & typeof value =>
    is(value, SQLiteTable) && getTableName(value).endsWith('_file_ref'),
)

/** Hold together for a row of `file_entry` that nothing refers to. */
export const persistentRefAbsenceConditions = (): SQL[] =>
  refTables.map(
    (table) =>
      sql`not exists (select 1 from ${table} where ${table.fileEntryId} = ${schema.fileEntryTable.id})`,
  )

function countRefs(db: DbOrTx, fileEntryIds: readonly string[]): Map<string, number> {
  const counts = new Map(fileEntryIds.map((id) => [id, 0]))
  for (const table of refTables) {
    const refs = db
      .select({ id: table.fileEntryId, count: sql<number>`count(*)` })
      .from(table)
      .where(isOneOf(table.fileEntryId, fileEntryIds))
      .groupBy(table.fileEntryId)
      .all() as { id: string; count: number }[]
    for (const { id, count } of refs) counts.set(id, counts.get(id)! + count)
  }
  return counts
}
