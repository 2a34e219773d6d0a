import { type AutoBackupEvent, type BackupTarget, backupTargetSchema } from '@shared/ipc/backup'
import { getErrorMessage } from '@shared/utils/errorMessage'

import { application } from '../core/application'
import { t } from '../core/i18n'
import { BaseService, DependsOn, Injectable } from '../core/lifecycle'
import { loggerService } from '../core/logger'
import { WindowType } from '../services/windows/windowTypes'
import { backupManager, BackupOperationBusyError } from './BackupManager'
import { findLastBackup, findLastBackupAnew, followBackup, readBackupState } from './backupState'
import { codeOf } from './failures'
import { readRestoreOutcome } from './restore/outcome'
import { assertLocalFolderIsThere } from './targets/openTarget'

const logger = loggerService.withContext('AutoBackupService')

const AUTO_BACKUP_TYPES = backupTargetSchema.options
/** The first minutes after a start belong to the user. */
export const INITIAL_DELAY_MS = 60_000
const MAX_ATTEMPTS = 4
const SCHEDULE_ID_PREFIX = 'auto-backup:'

/** What says where a target is, and how it is reached. Without the first there is nothing to do. */
const PLACES = {
  webdav: [
    'data.backup.webdav.host',
    'data.backup.webdav.path',
    'data.backup.webdav.user',
    'data.backup.webdav.pass',
  ],
  s3: [
    'data.backup.s3.endpoint',
    'data.backup.s3.region',
    'data.backup.s3.bucket',
    'data.backup.s3.root',
    'data.backup.s3.access_key_id',
    'data.backup.s3.secret_access_key',
  ],
  local: ['data.backup.local.dir'],
  nutstore: ['data.backup.nutstore.token', 'data.backup.nutstore.path'],
} as const

class Schedule {
  /** Whatever was begun under an earlier number does nothing any more. */
  generation = 0
  retryCount = 0
  pendingNotification: AutoBackupEvent | undefined
}

/** Makes backups by itself, at most one at a time, and tries again when one fails. */
@Injectable('AutoBackupService')
@DependsOn(['CacheService', 'PreferenceService', 'SchedulerService'])
export class AutoBackupService extends BaseService {
  private readonly schedules = new Map(AUTO_BACKUP_TYPES.map((type) => [type, new Schedule()]))
  private active = false
  private activeRun: { type: BackupTarget; controller: AbortController; ended: Promise<void> } | undefined
  /** Those that were due while another one ran. */
  private readonly pendingRuns = new Map<BackupTarget, number>()
  private nextEventId = 1

  // ---- for windows --------------------------------------------------------------------------------------------

  /** Warnings and failures that no window has shown yet. */
  getPendingNotifications = (): AutoBackupEvent[] =>
    [...this.schedules.values()].flatMap(({ pendingNotification }) => pendingNotification ?? [])

  acknowledgeNotification(type: BackupTarget, id: number): void {
    const schedule = this.schedules.get(type)!
    if (schedule.pendingNotification?.id === id) schedule.pendingNotification = undefined
  }

  /** The next one counts from it. */
  recordManualBackupCompletion(type: BackupTarget): void {
    if (this.active) this.restartSchedule(type)
  }

  // ---- life -----------------------------------------------------------------------------------------------------

  protected override onInit(): void {
    const preferences = application.get('PreferenceService')
    for (const type of AUTO_BACKUP_TYPES) {
      for (const key of [`data.backup.${type}.auto_sync`, `data.backup.${type}.sync_interval`] as const) {
        this.registerDisposable(preferences.subscribeChange(key, () => this.restartSchedule(type)))
      }
      for (const key of PLACES[type]) {
        const restart = () => {
          void findLastBackupAnew(type)
          this.restartSchedule(type)
        }
        this.registerDisposable(preferences.subscribeChange(key, restart))
      }
    }
  }

  protected override onReady(): void {
    this.active = true
    for (const type of AUTO_BACKUP_TYPES) this.restartSchedule(type)
    void this.tellOfBrokenOne()
  }

  protected override async onStop(): Promise<void> {
    this.active = false
    this.pendingRuns.clear()
    this.activeRun?.controller.abort(abortError('Automatic backup service stopped.'))
    for (const [type, schedule] of this.schedules) {
      this.removeTimer(type)
      schedule.generation += 1
      schedule.retryCount = 0
    }
    await Promise.all([this.activeRun?.ended, backupManager.breakOff()])
  }

  // ---- schedules --------------------------------------------------------------------------------------------------

  private restartSchedule(type: BackupTarget): void {
    const schedule = this.schedules.get(type)!
    schedule.generation += 1
    schedule.retryCount = 0
    this.removeTimer(type)
    this.pendingRuns.delete(type)
    if (this.activeRun?.type === type) {
      this.activeRun.controller.abort(abortError('Automatic backup schedule changed.'))
    }
    this.scheduleNext(type, schedule.generation)
  }

  /** Without a delay when it is due, as far as that is known. */
  private scheduleNext(type: BackupTarget, generation: number, delay?: number): void {
    const schedule = this.schedules.get(type)!
    if (!this.active || generation !== schedule.generation) return
    this.removeTimer(type)
    const interval = readInterval(type)
    if (interval === undefined) {
      logger.debug('Automatic backup is disabled or incomplete', { type })
      return
    }
    const dueAt = (readBackupState(type).lastTime ?? 0) + interval
    const delayMs = delay ?? Math.max(INITIAL_DELAY_MS, dueAt - Date.now())
    application
      .get('SchedulerService')
      .registerSchedule(SCHEDULE_ID_PREFIX + type, { kind: 'once', at: Date.now() + delayMs }, () =>
        this.handleScheduledBackup(type, generation),
      )
    logger.debug('Automatic backup scheduled', { type, delayMs })
  }

  private removeTimer(type: BackupTarget): void {
    application.get('SchedulerService').unregister(SCHEDULE_ID_PREFIX + type)
  }

  private isEnabled(type: BackupTarget, generation: number): boolean {
    const isCurrent = this.active && generation === this.schedules.get(type)!.generation
    return isCurrent && readInterval(type) !== undefined
  }

  // ---- runs -------------------------------------------------------------------------------------------------------

  private async handleScheduledBackup(type: BackupTarget, generation: number): Promise<void> {
    if (!(await isDue(type))) return this.scheduleNext(type, generation)
    if (!this.isEnabled(type, generation)) return
    if (this.activeRun) {
      this.pendingRuns.set(type, generation)
      const activeType = this.activeRun.type
      logger.debug('Another automatic backup is running; queued', { type, activeType })
      return
    }
    const controller = new AbortController()
    const run = { type, controller, ended: this.runAttempt(type, generation, controller.signal) }
    this.activeRun = run
    await run.ended
    this.activeRun = undefined
    const pending = [...this.pendingRuns]
    this.pendingRuns.clear()
    for (const [waiting, wanted] of pending) {
      if (this.isEnabled(waiting, wanted)) this.scheduleNext(waiting, wanted)
    }
  }

  /** Never fails. */
  private async runAttempt(type: BackupTarget, generation: number, signal: AbortSignal): Promise<void> {
    const schedule = this.schedules.get(type)!
    const attempt = schedule.retryCount + 1
    logger.info('Starting automatic backup', { type, attempt, maxAttempts: MAX_ATTEMPTS })
    const backUp = async () => {
      if (type === 'local') await assertLocalFolderIsThere()
      return backupManager.backUpTo(type, { signal })
    }
    try {
      const { cleanupError } = await followBackup(type, backUp)
      if (!this.isEnabled(type, generation)) return
      if (cleanupError) {
        const error = cleanupError.message
        logger.warn('Automatic backup completed but old backups could not be cleaned up', { type, error })
      }
      this.tell(type, cleanupError ? 'warning' : 'succeeded')
    } catch (error) {
      if (!this.isEnabled(type, generation)) return
      if (error instanceof BackupOperationBusyError) {
        logger.debug('Another backup operation is running; automatic backup postponed', { type })
      } else if ((schedule.retryCount += 1) < MAX_ATTEMPTS) {
        const retry = schedule.retryCount
        const delayMs = 2 ** (retry - 1) * 10_000 - 3_000
        logger.warn('Automatic backup failed; retry scheduled', { type, retry, delayMs }, error)
        return this.scheduleNext(type, generation, delayMs)
      } else {
        logger.error('Automatic backup failed after all attempts', error)
        this.tell(type, 'failed', { errorMessage: getErrorMessage(error), errorCode: codeOf(error) })
      }
    }
    schedule.retryCount = 0
    this.scheduleNext(type, generation, readInterval(type))
  }

  private async tellOfBrokenOne(): Promise<void> {
    const cache = application.get('CacheService')
    if (!cache.getPersist('backup.is_awaited')) return
    cache.setPersist('backup.is_awaited', false)
    // In a restored backup stands that it is being made.
    if (!(await readRestoreOutcome())) this.tell('local', 'failed', { errorMessage: t('backup.broken_off') })
  }

  private tell(
    type: BackupTarget,
    status: AutoBackupEvent['status'],
    failure?: Pick<AutoBackupEvent, 'errorMessage' | 'errorCode'>,
  ): void {
    if (!this.active) return
    const event = { id: this.nextEventId++, type, status, ...failure }
    this.schedules.get(type)!.pendingNotification = status === 'succeeded' ? undefined : event
    application
      .getReady('IpcApiService')
      ?.broadcastToType(WindowType.Main, 'backup.auto_sync_state_changed', event)
  }
}

/** A new start alone is no reason for another backup: servers let little through in a month, and disks get full. */
async function isDue(type: BackupTarget): Promise<boolean> {
  await findLastBackup(type)
  return (readBackupState(type).lastTime ?? 0) + (readInterval(type) ?? 0) <= Date.now()
}

/** In milliseconds; absent while there is nothing to do. */
function readInterval(type: BackupTarget): number | undefined {
  const preferences = application.get('PreferenceService')
  const interval = preferences.get(`data.backup.${type}.sync_interval`) * 60_000
  const isWanted = preferences.get(`data.backup.${type}.auto_sync`) && preferences.get(PLACES[type][0]) !== ''
  return isWanted && interval > 0 ? interval : undefined
}

const abortError = (message: string): Error => new DOMException(message, 'AbortError')
