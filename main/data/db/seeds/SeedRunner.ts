import { eq, inArray } from 'drizzle-orm'
import { statSync } from 'node:fs'
import path from 'node:path'

import { application } from '../../../core/application'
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
const SOIL_KEY = 'seed_soil'

/** Runs each seeder once a version. What it has done stands in `app_state`. */
export class SeedRunner {
  constructor(private readonly db: Db) {}

  /** Nothing can be new since the last pass, and most starts needn't even load the seeders. */
  isDone(): boolean {
    const isSoil = eq(appStateTable.key, SOIL_KEY)
    return this.db.select().from(appStateTable).where(isSoil).get()?.value.version === describeSoil()
  }

  noteDone(): void {
    this.record(SOIL_KEY, describeSoil(), 'On what all seeders have run')
  }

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
        this.record(SEED_KEY_PREFIX + name, version, description)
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

  private record(key: string, version: string, description: string): void {
    const value = { version }
    this.db
      .insert(appStateTable)
      .values({ key, value, description })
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

/** All from which seeders have their rows: this build, the data that ships with it, and the place of the person's own. */
function describeSoil(): string {
  const presets = path.join(application.getPath('feature.provider_registry.data'), 'providers.json')
  const changes = [import.meta.filename, presets].map((file) => statSync(file).mtimeMs)
  return [...changes, application.getPath('app.userdata.data')].join(' ')
}
