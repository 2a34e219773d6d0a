import { app, desktop } from '@runtime'

import { LEGACY_DOWNLOAD_PAGE } from '@shared/data/legacyNames'
import type { MigrationDoubt, MigrationProgress } from '@shared/ipc/migration'
import { endsWithin } from '@shared/utils/endsWithin'

import { application } from '../../core/application'
import { t } from '../../core/i18n'
import { loggerService } from '../../core/logger'
import type { Migrator } from '../../data/migration/types'
import { openWebsite } from '../desktop/openOutside'
import { explainFailedCopy } from '../userData/freeSpace'
import { isInUse } from '../userData/relocation/browserAside'
import { removeExport } from './export/exportStores'
import { skipMigration } from './skipMigration'
import { IncompleteOldData, takeOver } from './takeOver'
import { MigrationWindow } from './window/MigrationWindow'

const logger = loggerService.withContext('Migration')

const LAST_WISHES_MS = 2000

/** What stands above this floor. */
export interface MigrationParts {
  migrators: readonly (new () => Migrator)[]
  /** Asks the person where the report for support goes, and answers where it lies. */
  saveDiagnostics(): Promise<string | undefined>
}

/** A start that is only there to take over old data, in a window of its own. */
export class MigrationSession {
  private progress: MigrationProgress
  private isRunning = false
  /** What the person goes on in spite of, until they try again without. */
  private readonly accepted = new Set<MigrationDoubt>()
  /** The last report for support. */
  private diagnostics = ''
  private readonly window: MigrationWindow

  constructor(
    private readonly parts: MigrationParts,
    /** Why these data can't be taken over. */
    block: string | undefined,
  ) {
    const start = { folder: application.getPath('app.userdata'), overallProgress: 0, migrators: [] }
    this.progress = { ...start, stage: block ? 'version_incompatible' : 'introduction', error: block }
    this.window = new MigrationWindow({
      getProgress: () => this.progress,
      isRunning: () => this.isRunning,
      end: () => void this.end(),
      start: (inSpiteOf) => this.start(inSpiteOf),
      skip: () => this.skip(),
      restart: () => this.unlessRunning(() => application.relaunch()),
      saveDiagnostics: () => this.unlessRunning(() => this.saveDiagnostics()),
      showDiagnostics: () => desktop.showItemInFolder(this.diagnostics),
      openDownloadPage: () => openWebsite(LEGACY_DOWNLOAD_PAGE),
    })
  }

  async open(): Promise<void> {
    await app.whenReady()
    await this.window.open()
  }

  /** Only the new database is lost, and the next start makes it again. */
  private async end(): Promise<void> {
    // A browser that still reads the copies may hold them; then the next start removes them.
    const removal = removeExport().catch((error) => logger.warn('Copies of old data stay for now', error))
    await endsWithin(removal, LAST_WISHES_MS)
    application.forceExit(0)
  }

  private publish(news: Partial<MigrationProgress>): void {
    this.progress = { ...this.progress, doubt: undefined, error: undefined, ...news }
    this.window.send(this.progress)
  }

  private async start(inSpiteOf?: MigrationDoubt): Promise<void> {
    if (this.progress.stage === 'version_incompatible') throw new Error(this.progress.error)
    await this.unlessRunning(async () => {
      if (inSpiteOf) this.accepted.add(inSpiteOf)
      else this.accepted.clear()
      if (!this.accepted.has('still_running') && (await isInUse(this.progress.folder))) {
        return this.ask('still_running', t('migration.errors.still_running'))
      }
      this.isRunning = true
      try {
        const migrators = this.parts.migrators.map((Migrator) => new Migrator())
        const result = await takeOver(migrators, this.accepted.has('incomplete'), (news) =>
          this.publish(news),
        )
        this.publish({ stage: 'completed', overallProgress: 100, ...result })
      } catch (error) {
        if (error instanceof IncompleteOldData) return this.ask('incomplete', error.message)
        logger.error('The old data could not be taken over', error)
        this.publish({ stage: 'error', error: explainFailedCopy(error) })
      } finally {
        this.isRunning = false
      }
    })
  }

  private ask(doubt: MigrationDoubt, error: string): void {
    logger.warn(error)
    this.publish({ stage: 'introduction', doubt, error })
  }

  private skip(): Promise<void> {
    return this.unlessRunning(async () => {
      skipMigration(application.getPath('app.database.file'), application.getPath('app.database.migrations'))
      await application.relaunch()
    })
  }

  private async saveDiagnostics(): Promise<boolean> {
    const file = await this.parts.saveDiagnostics()
    if (file) this.diagnostics = file
    return file !== undefined
  }

  /** A page that was loaded anew knows nothing of the run that it has begun. */
  private async unlessRunning<T>(work: () => Promise<T>): Promise<T> {
    if (this.isRunning) throw new Error('The data are being taken over')
    return work()
  }
}
