import { application } from '../../core/application'
import { BaseService, type Disposable, Injectable, Phase, ServicePhase } from '../../core/lifecycle'
import { openDatabase, type Db, type Tx } from './connection'
import { offerNewDatabase, refuseEmptied } from './damagedDatabase'
import { applyMigrations } from './migrations'
import { MIGRATION_V2_STATUS, type MigrationStatusRecord } from './migrationStatus'
import { readPreferences } from './preferences'
import { appStateTable } from './schema'
import { SeedRunner } from './seeds/SeedRunner'
import { Upkeep } from './upkeep'

export type { Db, DbOrTx, Tx } from './connection'

const UPKEEP_INTERVAL_MS = 5000

/** Owns the one connection to the application's database. */
@Injectable('DbService')
@ServicePhase(Phase.BeforeReady)
export class DbService extends BaseService {
  private db: Db | undefined
  private upkeep: Upkeep | undefined

  /** Fetch it at the time of use, never when a module loads. */
  getDb(): Db {
    if (!this.db) throw new Error('The database is not open')
    return this.db
  }

  /**
   * Commits what `work` writes when it returns; when it throws, nothing was written and the caller gets
   * that very error. The driver is synchronous, so `work` is too.
   */
  withWriteTx<T>(work: (tx: Tx) => T): T {
    const result = this.getDb().transaction(work, { behavior: 'immediate' })
    this.upkeep?.noteWrite()
    return result
  }

  protected override async onInit(): Promise<void> {
    const file = application.getPath('app.database.file')
    try {
      refuseEmptied(file)
      this.db = openWithTables(file)
      await this.seed(this.db)
    } catch (error) {
      this.db?.$client.close()
      throw offerNewDatabase(file, error)
    }
    this.upkeep = new Upkeep(this.db)
    this.registerInterval(() => this.upkeep?.run(), UPKEEP_INTERVAL_MS)
  }

  /**
   * Until it is disposed, every write fails. The file then holds all that was ever written, and its bytes stay as they
   * are.
   */
  async stopWrites(): Promise<Disposable> {
    const db = this.getDb()
    const resume = (): void => {
      db.$client.pragma('query_only = OFF')
      this.upkeep = new Upkeep(db)
    }
    await this.upkeep?.end()
    // Writes that come along meanwhile are folded in too.
    const [{ busy }] = db.$client.pragma('wal_checkpoint(TRUNCATE)') as [{ busy: number }]
    db.$client.pragma('query_only = ON')
    if (!busy) return { dispose: resume }
    resume()
    throw new Error('The log of the database could not be folded in, since somebody reads it')
  }

  private async seed(db: Db): Promise<void> {
    const runner = new SeedRunner(db)
    if (!runner.isDone()) {
      runner.runAll((await import('./seeds')).seeders)
      runner.noteDone()
    }
    // Without its settings the program doesn't start, and only here can it still offer another database.
    readPreferences(db)
  }

  /** Not on stop: services that depend on this one may still write while they stop. */
  protected override async onDestroy(): Promise<void> {
    await this.upkeep?.end()
    this.db?.$client.close()
    this.db = undefined
  }
}

function openWithTables(file: string): Db {
  const db = openDatabase(file)
  try {
    applyMigrations(db, application.getPath('app.database.migrations'))
    markAsMigrated(db)
    return db
  } catch (error) {
    db.$client.close()
    throw error
  }
}

/** A database that was made here holds nothing to take over from the previous generation. */
function markAsMigrated(db: Db): void {
  const value: MigrationStatusRecord = {
    status: 'completed',
    completedAt: Date.now(),
    version: '2.0.0',
    error: null,
  }
  db.insert(appStateTable).values({ key: MIGRATION_V2_STATUS, value }).onConflictDoNothing().run()
}
