import type enUS from '../../core/locales/en-US.json'
import type { DataSource } from '../db/dataSource'
import type { MigratedIds } from './MigratedIds'
import type { MigrationSources } from './sources/types'

/**
 * Takes over one subject of what the previous generation has left. Each run makes a new one, so its members may keep
 * what `prepare` has read. Whatever it throws ends the run: that is for a broken disk, never for an odd record.
 */
export interface Migrator {
  /** Its name for people is the text "migration.migrators.<id>". */
  readonly id: MigratorId
  /** Puts away the folders that an earlier, interrupted run has made. The database is always new. */
  reset?(context: MigrationContext): Promise<void> | void
  /** Looks what there is. Answers how many records were found, also the ones that will be left out. */
  prepare(context: MigrationContext): Promise<number> | number
  /** Writes. Every record that was found gets its row or its `context.skip`. */
  execute(context: MigrationContext): Promise<void> | void
  /** Counts in the database how many of them are there. The run fails unless found = written + skipped. */
  validate(context: MigrationContext): Promise<number> | number
}

export interface MigrationContext {
  /** The new database, for every data service: `new TopicService(context.database)`. */
  readonly database: DataSource
  /** What the previous generation has left, to be read only. */
  readonly old: MigrationSources
  /** Who was taken over, and under which id. */
  readonly ids: MigratedIds
  /** A record was left out: the report names it under its reason. */
  skip(reason: MigrationReason, name: string): void
  /** A record is there, but not as it was. */
  warn(reason: MigrationReason, name: string): void
  /**
   * How much of `execute` is done, from 0 to 1. To be awaited at least every few hundred records, since the window can
   * only be drawn meanwhile; it costs nothing when it was just called.
   */
  progress(share: number): Promise<void>
}

export type MigratorId = keyof (typeof enUS)['translation']['migration']['migrators']
/** Its sentence for people is the text "migration.reasons.<reason>", and holds for one record as for many. */
export type MigrationReason = keyof (typeof enUS)['translation']['migration']['reasons']
