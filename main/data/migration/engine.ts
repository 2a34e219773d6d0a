import { existsSync, renameSync, rmSync } from 'node:fs'
import { setImmediate } from 'node:timers/promises'

import type {
  MigrationProgress,
  MigrationSummary,
  MigratorProgress,
  ReportEntry,
} from '@shared/ipc/migration'

import { fsyncDirectoryOf } from '../../core/atomicFiles/atomicWrite'
import { untilFreeSync } from '../../core/atomicFiles/heldFiles'
import { t } from '../../core/i18n'
import { loggerService } from '../../core/logger'
import { type Db, openDatabase } from '../db/connection'
import { putAside } from '../db/damagedDatabase'
import type { DataSource } from '../db/dataSource'
import { applyMigrations } from '../db/migrations'
import { settleLegacyData } from '../db/migrationStatus'
import { MigratedIds } from './MigratedIds'
import { MigrationReport } from './report'
import type { MigrationSources } from './sources/types'
import type { MigrationContext, Migrator, MigratorId } from './types'

const logger = loggerService.withContext('Migration')

interface Migration {
  /** The place of the application's database. It is only touched at the very end. */
  databaseFile: string
  /** The folder of the numbered SQL files. */
  schema: string
  migrators: readonly Migrator[]
  sources: MigrationSources
  /** Old records that the browser itself couldn't read any more: "table: key". */
  unreadable?: readonly string[]
  /** Subjects of which nothing could be read. */
  lost?: readonly MigratorId[]
  onProgress(progress: Pick<MigrationProgress, 'overallProgress' | 'migrators'>): void
}

export interface MigrationResult {
  summary: MigrationSummary
  report: ReportEntry[]
}

/**
 * Takes everything over into a new database, which then takes the place of the old one. Until that moment a failure, or
 * the end of the process, costs nothing but a file that the next run deletes.
 */
export async function migrate(migration: Migration): Promise<MigrationResult> {
  const { databaseFile, schema, migrators, sources, unreadable = [], lost = [], onProgress } = migration
  const start = performance.now()
  const file = removeUnfinished(databaseFile)
  const db = openDatabase(file)
  try {
    applyMigrations(db, schema)
    const report = new MigrationReport()
    for (const id of lost) report.add('old_records', 'lost_store', t(`migration.migrators.${id}`), true)
    for (const name of unreadable) report.add('old_records', 'damaged', name, true)
    const bar = new ProgressBar(migrators, onProgress)
    const ids = new MigratedIds()
    let itemsProcessed = 0
    for (const migrator of migrators) {
      itemsProcessed += await run(migrator, { database: sourceOf(db), old: sources, ids }, report, bar)
    }
    settleLegacyData(db)
    db.$client.close()
    putAside(databaseFile)
    untilFreeSync(() => renameSync(file, databaseFile))
    await fsyncDirectoryOf(databaseFile)
    const summary = { itemsProcessed, durationMs: performance.now() - start }
    logger.info('Took over the data of the previous generation', { ...summary, report: report.entries })
    return { summary, report: report.entries }
  } catch (error) {
    db.$client.close()
    removeUnfinished(databaseFile)
    throw error
  }
}

/** Deletes what a run has left that didn't come to its end. Answers the place of the database while it is made. */
export function removeUnfinished(databaseFile: string): string {
  const file = `${databaseFile}.migrating`
  for (const ending of ['-wal', '-shm', '']) {
    if (existsSync(file + ending)) untilFreeSync(() => rmSync(file + ending))
  }
  return file
}

const sourceOf = (db: Db): DataSource => ({
  getDb: () => db,
  withWriteTx: (work) => db.transaction(work, { behavior: 'immediate' }),
})

/** Answers how many records it has written. */
async function run(
  migrator: Migrator,
  shared: Pick<MigrationContext, 'database' | 'old' | 'ids'>,
  report: MigrationReport,
  bar: ProgressBar,
): Promise<number> {
  const { id } = migrator
  let skipped = 0
  const context: MigrationContext = {
    ...shared,
    skip: (reason, name) => {
      skipped += 1
      report.add(id, reason, name, true)
    },
    warn: (reason, name) => report.add(id, reason, name, false),
    progress: (share) => bar.move(id, share),
  }
  await bar.tell(id, 'running')
  try {
    await migrator.reset?.(context)
    const found = await migrator.prepare(context)
    await migrator.execute(context)
    const written = await migrator.validate(context)
    logger.info(`${id}: ${found} found, ${written} written, ${skipped} left out`)
    if (found !== written + skipped) {
      throw new Error(`${id}: of ${found} records, ${written} are there and ${skipped} were left out`)
    }
    await bar.tell(id, 'completed')
    return written
  } catch (error) {
    await bar.tell(id, 'failed')
    throw error
  }
}

// ---- progress -----------------------------------------------------------------------------------------------------

/** How long each takes beside the others, for most people. */
const WEIGHTS: Partial<Record<MigratorId, number>> = { chat: 12, agents: 4, knowledge_vector: 4, file: 2 }
const weightOf = (id: MigratorId): number => WEIGHTS[id] ?? 1
/** The window is drawn between them. */
const INTERVAL_MS = 50

class ProgressBar {
  private readonly migrators: (MigratorProgress & { id: MigratorId })[]
  private readonly total: number
  /** The sum of the weights of all that have ended. */
  private done = 0
  private lastMove = 0

  constructor(
    migrators: readonly Migrator[],
    private readonly publish: Migration['onProgress'],
  ) {
    this.migrators = migrators.map(({ id }) => ({
      id,
      name: t(`migration.migrators.${id}`),
      status: 'pending',
    }))
    this.total = migrators.reduce((sum, { id }) => sum + weightOf(id), 0)
  }

  async tell(id: MigratorId, status: MigratorProgress['status']): Promise<void> {
    this.migrators.find((migrator) => migrator.id === id)!.status = status
    if (status === 'completed') this.done += weightOf(id)
    await this.draw(this.done)
  }

  async move(id: MigratorId, share: number): Promise<void> {
    if (performance.now() - this.lastMove < INTERVAL_MS) return
    await this.draw(this.done + weightOf(id) * Math.min(share, 1))
  }

  private async draw(done: number): Promise<void> {
    this.publish({ overallProgress: (100 * done) / this.total, migrators: structuredClone(this.migrators) })
    await setImmediate()
    this.lastMove = performance.now()
  }
}
