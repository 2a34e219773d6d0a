import { openDatabase } from '../../data/db/connection'
import { applyMigrations } from '../../data/db/migrations'
import { settleLegacyData } from '../../data/db/migrationStatus'

/** Notes that the person doesn't want the old data. What this generation has stored since stays. */
export function skipMigration(databaseFile: string, schema: string): void {
  const db = openDatabase(databaseFile)
  try {
    applyMigrations(db, schema)
    settleLegacyData(db)
  } finally {
    db.$client.close()
  }
}
