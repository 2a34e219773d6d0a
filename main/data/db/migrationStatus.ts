import { eq } from 'drizzle-orm'

import type { Db } from './connection'
import { appStateTable } from './schema'

/** The key in `app_state` under which stands how the move from the previous generation went. */
export const MIGRATION_V2_STATUS = 'migration_v2_status'

/** A type and no interface, since only types pass for plain JSON. */
export type MigrationStatusRecord = {
  /** Anything but "completed" means that there still is something to do. */
  status: string
  /** In milliseconds since 1970. */
  completedAt: number
  version: string
  error: string | null
  /**
   * There were data of the previous generation, and they were taken over or turned down. Absent on a database that was
   * only made here: nobody has looked then whether such data lie beside it.
   */
  isLegacyDataSettled?: boolean
}

/** Whether nobody needs the data of the previous generation any more. */
export function isLegacyDataSettled(db: Db): boolean {
  const row = db.select().from(appStateTable).where(eq(appStateTable.key, MIGRATION_V2_STATUS)).get()
  const record = row?.value as Partial<MigrationStatusRecord> | undefined
  return record?.status === 'completed' && record.isLegacyDataSettled === true
}

/** The data of the previous generation were taken over, or the person doesn't want them. */
export function settleLegacyData(db: Db): void {
  const value: MigrationStatusRecord = {
    status: 'completed',
    completedAt: Date.now(),
    version: '2.0.0',
    error: null,
    isLegacyDataSettled: true,
  }
  const row = { key: MIGRATION_V2_STATUS, value }
  db.insert(appStateTable).values(row).onConflictDoUpdate({ target: appStateTable.key, set: { value } }).run()
}
