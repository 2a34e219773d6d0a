import { testDatabase } from '../db/testDatabase'
import type { Db } from '../db/connection'
import type { DataSource } from '../db/dataSource'
import { MigratedIds } from './MigratedIds'
import { createSources, type OldData } from './sources/createSources'
import type { MigrationContext, Migrator } from './types'

export interface TestMigration {
  db: Db
  database: DataSource
  /** For what other migrators would have taken over before. */
  ids: MigratedIds
  /** Runs it as a migration does, and answers what it told: "reason: name". Fails when a record got lost. */
  run(migrator: Migrator, old: OldData): Promise<{ found: number; skipped: string[]; warned: string[] }>
}

/** A new, empty database, and a way to run a migrator on plain objects. */
export function testMigration(): TestMigration {
  const db = testDatabase()
  const database: DataSource = {
    getDb: () => db,
    withWriteTx: (work) => db.transaction(work, { behavior: 'immediate' }),
  }
  const ids = new MigratedIds()
  return {
    db,
    database,
    ids,
    async run(migrator, old) {
      const skipped: string[] = []
      const warned: string[] = []
      const context: MigrationContext = {
        database,
        old: await createSources(old),
        ids,
        skip: (reason, name) => void skipped.push(`${reason}: ${name}`),
        warn: (reason, name) => void warned.push(`${reason}: ${name}`),
        progress: async () => {},
      }
      await migrator.reset?.(context)
      const found = await migrator.prepare(context)
      await migrator.execute(context)
      const written = await migrator.validate(context)
      if (found !== written + skipped.length) {
        throw new Error(`Of ${found} records, ${written} are there and ${skipped.length} were left out`)
      }
      return { found, skipped, warned }
    },
  }
}
