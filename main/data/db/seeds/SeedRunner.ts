import { inArray } from 'drizzle-orm'

import { loggerService } from '../../../core/logger'
import type { Db } from '../connection'
import { appStateTable } from '../schema'

const logger = loggerService.withContext('SeedRunner')

/** Writes built-in rows. A crash can make it run again, so running twice must do no harm. */
export interface Seeder {
  /** Unique; the journal remembers the seeder by it. */
  name: string
  description: string
  /** "bootstrap-only" runs on a fresh database alone, "run-on-change" (the default) with every new version. */
  executionPolicy?: 'bootstrap-only' | 'run-on-change'
  /** Changes whenever what is written changes: a literal, or a digest of the data. */
  version: string
  run(db: Db): void
}

export const SEED_KEY_PREFIX = 'seed:'
const BOOTSTRAP_KEY = 'seed_bootstrap_completed'

/** Runs each seeder once a version. What it has done stands in `app_state`. */
export class SeedRunner {
  constructor(private readonly db: Db) {}

  /** The first failure ends the pass; the next open goes on from there. */
  runAll(seeders: readonly Seeder[]): void {
    if (!seeders.length) return
    const journal = this.readJournal(seeders)
    const isBootstrapped = journal.has(BOOTSTRAP_KEY)
    for (const seeder of seeders) {
      const { name, version, description } = seeder
      if (seeder.executionPolicy === 'bootstrap-only' && isBootstrapped) {
        logger.debug(`Seeder ${name} skipped: the bootstrap window is closed`)
      } else if (journal.get(SEED_KEY_PREFIX + name) === version) {
        logger.debug(`Seeder ${name} already applied in version ${version}`)
      } else {
        seeder.run(this.db)
        this.recordVersion(seeder)
        logger.info(`Seeder ${name} applied in version ${version}: ${description}`)
      }
    }
    if (!isBootstrapped) this.closeBootstrap()
  }

  private readJournal(seeders: readonly Seeder[]): Map<string, unknown> {
    const keys = [BOOTSTRAP_KEY, ...seeders.map((seeder) => SEED_KEY_PREFIX + seeder.name)]
    const rows = this.db.select().from(appStateTable).where(inArray(appStateTable.key, keys)).all()
    return new Map(rows.map((row) => [row.key, row.value.version]))
  }

  private recordVersion({ name, version, description }: Seeder): void {
    const value = { version }
    this.db
      .insert(appStateTable)
      .values({ key: SEED_KEY_PREFIX + name, value, description })
      .onConflictDoUpdate({ target: appStateTable.key, set: { value, updatedAt: Date.now() } })
      .run()
  }

  private closeBootstrap(): void {
    this.db
      .insert(appStateTable)
      .values({
        key: BOOTSTRAP_KEY,
        value: { completedAt: Date.now() },
        description:
          'Set after the first fully-successful seeding pass; bootstrap-only seeders never run once present',
      })
      .onConflictDoNothing()
      .run()
  }
}
