/** Channels between the migration window and the main process; both start before the services. */
export const MigrationIpcChannels = {
  /** Request: the latest `MigrationProgress`. */
  GetProgress: 'migration:GetProgress',
  /** Message to the window: each new `MigrationProgress`. */
  Progress: 'migration:Progress',
  /** Message to the window: the user tries to close it while data are being imported. */
  CloseRequested: 'migration:CloseRequested',
  /** Request: starts the migration, also again after a failure, and in spite of a `MigrationDoubt`. */
  StartMigration: 'migration:StartMigration',
  /** Request: continues without the old data, which stay where they are. */
  SkipMigration: 'migration:SkipMigration',
  /** Request: restarts the program. */
  Restart: 'migration:Restart',
  /** Request: asks where to save the report for support. Returns whether it was written. */
  SaveDiagnosticBundle: 'migration:SaveDiagnosticBundle',
  /** Request: shows the file of the last report. */
  ShowDiagnosticBundleInFolder: 'migration:ShowDiagnosticBundleInFolder',
  /** Request: opens the download page of the previous version. */
  OpenDownloadPage: 'migration:OpenDownloadPage',
  /** Request: quits the program, whatever it is doing. */
  CloseWindow: 'migration:CloseWindow',
} as const

/**
 * Reasons against starting the migration now: the old program seems to be running (which is uncertain after a crash),
 * or part of the data can't be read.
 */
export type MigrationDoubt = 'still_running' | 'incomplete'

export interface MigrationProgress {
  stage: 'introduction' | 'version_incompatible' | 'export' | 'migration' | 'completed' | 'error'
  /** Folder of the old data. */
  folder: string
  /** Progress of the whole migration, from 0 to 100. */
  overallProgress: number
  /** In the order in which they run; empty before the start. */
  migrators: MigratorProgress[]
  /** Set at the end: records that were left out, or imported with changes. */
  report?: ReportEntry[]
  summary?: MigrationSummary
  /** Explained by `error`. The user may continue in spite of it. */
  doubt?: MigrationDoubt
  /** Why it failed, why it can't begin, or why these data can't be taken over. */
  error?: string
}

export interface MigratorProgress {
  id: string
  /** Name for display. */
  name: string
  status: 'pending' | 'running' | 'completed' | 'failed'
}

export interface ReportEntry {
  /** The subject, as `MigratorProgress` names it. */
  subject: string
  reason: string
  /** Whether the records are missing; otherwise they were imported with changes. */
  isLeftOut: boolean
  count: number
  /** Names of the first few records. */
  names: string[]
}

export interface MigrationSummary {
  itemsProcessed: number
  durationMs: number
}
