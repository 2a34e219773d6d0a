import { existsSync } from 'node:fs'
import { mkdir, readdir, rename, rm } from 'node:fs/promises'
import path from 'node:path'

import { getErrorMessage } from '@shared/utils/errorMessage'

import { application } from '../../core/application'
import { untilFree } from '../../core/atomicFiles/heldFiles'
import { isThere } from '../../core/fs'
import { loggerService } from '../../core/logger'
import {
  isAlwaysShared,
  isOwnContent,
  isRealFolder,
  readEarlierFiles,
} from '../../services/userData/ownEntries'
import { removeLeftWorkFolders } from '../workFolders'
import {
  COMMIT_STEP,
  type FileResource,
  journalFilePath,
  PROMOTION_STEP_ORDER,
  type PromotionStep,
  readRestoreJournal,
  removeRestoreJournal,
  type RestoreJournal,
  syncFolder,
  writeRestoreJournal,
} from './journal'
import { chainIsBundledPrefix, fingerprintOf, integrityCheck } from './liveDatabase'
import { noteRestoreOutcome } from './outcome'
import { findMissingTranscripts } from './transcripts'

const logger = loggerService.withContext('RestorePromotion')

/**
 * Finishes or undoes what a restore has left for this start, before anything opens the data. Afterwards they are
 * wholly the new or wholly the old ones. When neither can be had, because another program holds a file, this fails and
 * the next start goes on: nobody may work with a mixture.
 */
export async function runBackupRestoreGate(): Promise<void> {
  const read = readRestoreJournal()
  if (read.kind === 'corrupt') await quarantineCorruptJournal(read.error)
  if (read.kind === 'ok') {
    const ended = await promote(new Promotion(read.journal))
    await cleanUp(ended)
  } else if (existsSync(application.getPath('app.database.file'))) {
    // Large folders take a while, and nobody has to wait for it.
    void removeLeftWorkFolders().catch((error) => logger.warn('Old work folders stay', error))
  }
}

async function promote(promotion: Promotion): Promise<Promotion> {
  const { journal } = promotion
  if (journal.state === 'staged') {
    const refusal = await promotion.findRefusal()
    if (refusal) promotion.finish('expired', refusal)
    else {
      logger.info('Restore admission gate passed, promoting', { restoreId: journal.restoreId })
      promotion.mark({ state: 'promoting', step: 'gate-passed' })
      await promotion.goForward()
    }
  } else if (journal.state === 'promoting') {
    logger.warn('A restore was interrupted', { restoreId: journal.restoreId, step: journal.step })
    if (promotion.isCommitted) await promotion.goForward()
    else await promotion.undo('The program ended in the middle of it')
  }
  return promotion
}

class Promotion {
  private readonly userData = application.getPath('app.userdata')
  private readonly livePath = application.getPath('app.database.file')
  private readonly asidePath: string
  private readonly workPath: string
  readonly folder: string

  constructor(public journal: RestoreJournal) {
    this.folder = path.join(application.getPath('feature.backup.restore.staging'), journal.restoreId)
    this.asidePath = this.resolve(journal.db.aside)
    this.workPath = path.join(this.folder, 'work.sqlite')
  }

  resolve = (relative: string): string => path.join(this.userData, relative)

  // ---- the journal ------------------------------------------------------------------------------------------

  mark(changes: Partial<RestoreJournal>): void {
    const next = { ...this.journal, ...changes }
    writeRestoreJournal(next)
    this.journal = next
  }

  finish(state: 'completed' | 'failed' | 'expired', reason?: string): void {
    const log = state === 'completed' ? logger.info : logger.error
    log('The restore has ended', { restoreId: this.journal.restoreId, state, reason })
    try {
      this.mark({ state, reason })
    } catch (error) {
      // The data are whole. The next start finds nothing left to do, and notes it then.
      logger.error('The end of the restore could not be noted', error)
    }
  }

  /** Also when the last step was done, but not noted any more. */
  get isCommitted(): boolean {
    const { step, isUndoing } = this.journal
    // Without the old database aside, the way back had begun.
    if (isUndoing || !existsSync(this.asidePath)) return false
    if (step === 'live-aside') return existsSync(this.livePath) && !existsSync(this.workPath)
    return isAtOrAfterCommit(step)
  }

  // ---- before -----------------------------------------------------------------------------------------------

  /** Why this restore can't be taken any more. */
  async findRefusal(): Promise<string | undefined> {
    const { db, fileResources } = this.journal
    try {
      for (const { kind, livePath } of fileResources) {
        if (kind.endsWith('-add') && isThere(this.resolve(livePath))) {
          return `admission gate failed: add target already exists: ${livePath} (${kind})`
        }
      }
      if (!existsSync(this.workPath)) return `admission gate failed: work database missing: ${this.workPath}`
      if ((await fingerprintOf(this.livePath)) !== db.fingerprint) {
        return 'live fingerprint mismatch — the DB changed after staging (write-gate leak or external writer)'
      }
      if (chainIsBundledPrefix(db.chain)) return undefined
      return 'journal chain is not a prefix of the bundled migration chain (fork or ahead-of-code DB)'
    } catch (error) {
      return `admission gate failed: ${getErrorMessage(error)}`
    }
  }

  // ---- forward ----------------------------------------------------------------------------------------------

  async goForward(): Promise<void> {
    const { step: last } = this.journal
    // Files may have gone back again after they were noted, so all of them are looked at once more.
    const done = last === 'entries-applied' ? COMMIT_STEP : last!
    for (const step of PROMOTION_STEP_ORDER.slice(PROMOTION_STEP_ORDER.indexOf(done) + 1)) {
      try {
        await this.runStep(step)
        this.mark({ step })
      } catch (error) {
        logger.error(`Promotion step '${step}' failed`, error)
        await this.undo(getErrorMessage(error))
        return
      }
    }
    this.finish('completed')
  }

  private async runStep(step: PromotionStep): Promise<void> {
    const { fileResources } = this.journal
    if (step === 'additive-moved') {
      for (const entry of fileResources) {
        if (entry.kind === 'blob-add' || entry.kind === 'dir-add') await this.moveIn(entry)
      }
    } else if (step === 'sidecars-removed') {
      for (const ending of ['-wal', '-shm'])
        await untilFree(() => rm(this.livePath + ending, { force: true }))
    } else if (step === 'live-aside') await move(this.livePath, this.asidePath)
    else if (step === 'work-promoted') await move(this.workPath, this.livePath)
    else if (step === 'entries-applied') {
      for (const entry of fileResources) {
        const [live, aside] = [this.resolve(entry.livePath), entry.asidePath && this.resolve(entry.asidePath)]
        // Without what was staged, the live one is the new one already: an earlier start has moved it in.
        const isReplaced =
          entry.kind.endsWith('overwrite') && aside && isThere(this.resolve(entry.stagingPath))
        if (isReplaced && isThere(live) && !isThere(aside)) await move(live, aside)
        await this.moveIn(entry)
      }
    } else if (step === 'integrity-ok') integrityCheck(this.livePath)
  }

  private async moveIn({ stagingPath, livePath }: FileResource): Promise<void> {
    const [source, target] = [this.resolve(stagingPath), this.resolve(livePath)]
    if (!isThere(source) && isThere(target)) return // An earlier start has done it.
    if (isThere(target))
      throw new Error(`move conflict — both source and target exist: ${source} → ${target}`)
    await move(source, target)
  }

  // ---- back -------------------------------------------------------------------------------------------------

  /** Every part can be done again, for it may end in the middle too. */
  async undo(reason: string): Promise<void> {
    try {
      // From here on there is only one way, whatever the next start finds.
      this.mark({ isUndoing: true, reason })
    } catch (error) {
      logger.error('The way back could not be noted', error) // A full disk doesn't hinder it.
    }
    // The old database comes last: without it aside, a start knows that all the rest is back.
    for (const entry of this.journal.fileResources) await this.moveOut(entry)
    if (isThere(this.asidePath)) {
      if (isThere(this.livePath)) {
        const failed = this.resolve(`work-failed-${this.journal.restoreId}.sqlite`)
        await move(this.livePath, failed)
        logger.warn('Promoted DB failed post-commit checks — parked for forensics', { parked: failed })
      }
      for (const ending of ['-wal', '-shm']) await rm(this.livePath + ending, { force: true })
      await move(this.asidePath, this.livePath)
    }
    this.finish('failed', reason)
  }

  private async moveOut({ stagingPath, livePath, asidePath }: FileResource): Promise<void> {
    const [staged, live] = [this.resolve(stagingPath), this.resolve(livePath)]
    if (!isThere(staged) && isThere(live)) await move(live, staged)
    const aside = asidePath && this.resolve(asidePath)
    if (aside && isThere(aside)) await move(aside, live)
  }
}

const isAtOrAfterCommit = (step: PromotionStep | undefined): boolean =>
  step !== undefined && PROMOTION_STEP_ORDER.indexOf(step) >= PROMOTION_STEP_ORDER.indexOf(COMMIT_STEP)

// ---- after --------------------------------------------------------------------------------------------------------

/** Only a restore that has ended gets here, so what it put aside is not needed any more. */
async function cleanUp({ journal, folder, resolve }: Promotion): Promise<void> {
  const { restoreId, state, reason, switchedOff, fileResources } = journal
  if (state === 'staged' || state === 'promoting') return
  try {
    if (state === 'completed') {
      for (const entry of fileResources) await bringBackForeignFiles(entry, resolve)
      for (const { from, to } of await findMissingTranscripts(folder)) await move(from, to)
    }
    await noteRestoreOutcome({ state, reason, switchedOff, time: Date.now() })
    await untilFree(() => rm(folder, { recursive: true, force: true }))
    removeRestoreJournal()
    logger.info('Terminal restore journal consumed and removed', { restoreId, state })
  } catch (error) {
    logger.warn(
      'Failed to remove terminal restore journal — will retry on the next launch',
      { restoreId },
      error,
    )
  }
}

/** People keep files of their own in some folders of ours. No backup may take them away. */
async function bringBackForeignFiles(
  { asidePath, livePath }: FileResource,
  resolve: (relative: string) => string,
): Promise<void> {
  if (!asidePath || !isRealFolder(resolve(asidePath))) return
  const entry = livePath.split(path.sep).join('/')
  const earlier = readEarlierFiles(application.getPath('app.userdata'))
  for (const name of await readdir(resolve(asidePath))) {
    const isForeign = (isAlwaysShared(entry) && !isOwnContent(entry, name)) || earlier.has(`${entry}/${name}`)
    const target = path.join(resolve(livePath), name)
    if (isForeign && !isThere(target)) await move(path.join(resolve(asidePath), name), target)
  }
}

/** Nobody knows what it wanted. Data that were put aside stay where they are; only a database in no place comes back. */
async function quarantineCorruptJournal(error: string): Promise<void> {
  const quarantined = `${journalFilePath()}.corrupt-${Date.now()}`
  logger.error('Corrupt restore journal — quarantining and clearing staging', { quarantined, error })
  const live = application.getPath('app.database.file')
  if (!existsSync(live)) {
    const root = application.getPath('feature.backup.restore.staging')
    const relative = path.relative(application.getPath('app.userdata'), live)
    const parked = (await readdir(root))
      .map((name) => path.join(root, name, 'aside', relative))
      .find((place) => existsSync(place))
    if (parked) await move(parked, live)
  }
  await rename(journalFilePath(), quarantined)
}

// ---- moving -------------------------------------------------------------------------------------------------------

/** Survives a power cut. */
async function move(source: string, target: string): Promise<void> {
  await mkdir(path.dirname(target), { recursive: true, mode: 0o700 })
  await untilFree(() => rename(source, target))
  syncFolder(path.dirname(target))
  if (path.dirname(source) !== path.dirname(target)) syncFolder(path.dirname(source))
}
