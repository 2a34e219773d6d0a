/** What the window and the main process say to each other while old data are taken over; both stand before the services. */
export const MigrationIpcChannels = {
  /** Request: the latest `MigrationProgress`. */
  GetProgress: 'migration:GetProgress',
  /** Message to the window: each new `MigrationProgress`. */
  Progress: 'migration:Progress',
  /** Message to the window: somebody closes it while data are being taken over. */
  CloseRequested: 'migration:CloseRequested',
  /** Request: takes everything over; also once more after a failure. With a `MigrationDoubt` in spite of it. */
  StartMigration: 'migration:StartMigration',
  /** Request: goes on without the old data. They stay where they are. */
  SkipMigration: 'migration:SkipMigration',
  /** Request: starts the program anew. */
  Restart: 'migration:Restart',
  /** Request: asks where the report for support goes. Answers whether it was written. */
  SaveDiagnosticBundle: 'migration:SaveDiagnosticBundle',
  /** Request: shows the file of the last report. */
  ShowDiagnosticBundleInFolder: 'migration:ShowDiagnosticBundleInFolder',
  /** Request: shows where the previous version is to be had. */
  OpenDownloadPage: 'migration:OpenDownloadPage',
  /** Request: ends the program, whatever it is doing. */
  CloseWindow: 'migration:CloseWindow',
} as const

/**
 * What speaks against beginning now: the old program seems to run (after a crash nobody can tell for sure), or a part of
 * the data can't be read.
 */
export type MigrationDoubt = 'still_running' | 'incomplete'

export interface MigrationProgress {
  stage: 'introduction' | 'version_incompatible' | 'export' | 'migration' | 'completed' | 'error'
  /** Where the old data lie. */
  folder: string
  /** From 0 to 100, over everything. */
  overallProgress: number
  /** In the order in which they run; empty before. */
  migrators: MigratorProgress[]
  /** Set at the end: what could not be taken over, or not as it was. */
  report?: ReportEntry[]
  summary?: MigrationSummary
  /** Explained by `error`. The person may go on all the same. */
  doubt?: MigrationDoubt
  /** Why it failed, why it can't begin, or why these data can't be taken over. */
  error?: string
}

export interface MigratorProgress {
  id: string
  /** For people. */
  name: string
  status: 'pending' | 'running' | 'completed' | 'failed'
}

export interface ReportEntry {
  /** The subject, as `MigratorProgress` names it. */
  subject: string
  reason: string
  /** Else the records are there, but not as they were. */
  isLeftOut: boolean
  count: number
  /** The first of them. */
  names: string[]
}

export interface MigrationSummary {
  itemsProcessed: number
  durationMs: number
}
