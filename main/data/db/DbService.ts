import { application } from '../../services/core/application'
import { BaseService, Injectable, Phase, ServicePhase } from '../../services/core/lifecycle'
import { openDatabase, type Db, type Tx } from './connection'
import { applyMigrations } from './migrations'

export type { Db, DbOrTx, Tx } from './connection'

/** Owns the one connection to the application's database. */
@Injectable('DbService')
@ServicePhase(Phase.BeforeReady)
export class DbService extends BaseService {
  #db: Db | undefined

  /** Fetch it at the time of use, never when a module loads. */
  getDb(): Db {
    if (!this.#db) throw new Error('The database is not open')
    return this.#db
  }

  /**
   * Commits what `work` writes when it returns; when it throws, nothing was written and the caller gets
   * that very error. The driver is synchronous, so `work` is too.
   */
  withWriteTx<T>(work: (tx: Tx) => T): T {
    return this.getDb().transaction(work, { behavior: 'immediate' })
  }

  protected override onInit(): void {
    this.#db = openDatabase(application.getPath('app.database.file'))
    applyMigrations(this.#db, application.getPath('app.database.migrations'))
  }

  /** Not on stop: services that depend on this one may still write while they stop. */
  protected override onDestroy(): void {
    this.#db?.$client.close()
    this.#db = undefined
  }
}
