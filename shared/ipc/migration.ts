/** What the window knows that takes over the data of the previous generation; it opens before the services. */
export interface MigrationProgress {
  stage: 'introduction' | 'version_incompatible' | 'export' | 'migration' | 'completed' | 'error'
  /** From 0 to 100, over everything. */
  overallProgress: number
  /** In the order in which they run; empty before. */
  migrators: MigratorProgress[]
  /** What could not be taken over, or not as it was. Only at the end. */
  report?: ReportEntry[]
  summary?: MigrationSummary
  /** Why it failed, or why these data can't be taken over. */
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
