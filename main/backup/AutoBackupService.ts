import { type AutoBackupEvent, type BackupTarget, backupTargetSchema } from '@shared/ipc/backup'
import { getErrorMessage } from '@shared/utils/errorMessage'

import { application } from '../core/application'
import { BaseService, DependsOn, Injectable } from '../core/lifecycle'
import { loggerService } from '../core/logger'
import { WindowType } from '../services/windows/windowTypes'
import { backupManager, BackupOperationBusyError } from './BackupManager'
import { assertLocalFolderIsThere } from './targets/openTarget'

const logger = loggerService.withContext('AutoBackupService')

const AUTO_BACKUP_TYPES = backupTargetSchema.options
/** The first minutes after a start belong to the user. */
export const INITIAL_DELAY_MS = 60_000
const MAX_ATTEMPTS = 4
const SCHEDULE_ID_PREFIX = 'auto-backup:'

/** What says where a target is; without it there is nothing to do. */
const PLACES = {
  webdav: 'data.backup.webdav.host',
  s3: 'data.backup.s3.endpoint',
  local: 'data.backup.local.dir',
  nutstore: 'data.backup.nutstore.token',
} as const

type Mode = 'fromNow' | 'fromLastSyncTime' | 'immediate'
type Terminal = 'succeeded' | 'warning' | 'failed'

class Schedule {
  /** Whatever was begun under an earlier number does nothing any more. */
  generation = 0
  running = false
  retryCount = 0
  lastSyncTime: number | undefined
  terminalEvent: AutoBackupEvent | undefined
  transientEvent: AutoBackupEvent | undefined
  pendingNotification: AutoBackupEvent | undefined
}

/** Makes backups by itself, at most one at a time, and tries again when one fails. */
@Injectable('AutoBackupService')
@DependsOn(['PreferenceService', 'SchedulerService'])
export class AutoBackupService extends BaseService {
  private readonly schedules = new Map(AUTO_BACKUP_TYPES.map((type) => [type, new Schedule()]))
  private active = false
  private activeRun: { type: BackupTarget; controller: AbortController; ended: Promise<void> } | undefined
  /** Those that were due while another one ran. */
  private readonly pendingRuns = new Map<BackupTarget, number>()
  private nextEventId = 1

  // ---- for windows --------------------------------------------------------------------------------------------

  getStateSnapshot(): { events: AutoBackupEvent[]; pendingNotifications: AutoBackupEvent[] } {
    const schedules = [...this.schedules.values()]
    return {
      events: schedules
        .flatMap(({ terminalEvent, transientEvent }) => [terminalEvent ?? [], transientEvent ?? []].flat())
        .toSorted((a, b) => a.id - b.id),
      pendingNotifications: schedules.flatMap(({ pendingNotification }) => pendingNotification ?? []),
    }
  }

  acknowledgeNotification(type: BackupTarget, id: number): void {
    const schedule = this.schedules.get(type)!
    if (schedule.pendingNotification?.id === id) schedule.pendingNotification = undefined
  }

  /** The next one counts from now. */
  recordManualBackupCompletion(type: BackupTarget): void {
    this.schedules.get(type)!.lastSyncTime = Date.now()
    if (this.active) this.restartSchedule(type, 'fromLastSyncTime')
  }

  // ---- life -----------------------------------------------------------------------------------------------------

  protected override onInit(): void {
    const preferences = application.get('PreferenceService')
    for (const type of AUTO_BACKUP_TYPES) {
      const keys = [
        `data.backup.${type}.auto_sync`,
        `data.backup.${type}.sync_interval`,
        PLACES[type],
      ] as const
      for (const key of keys) {
        const mode = key === 'data.backup.local.dir' ? 'immediate' : 'fromLastSyncTime'
        this.registerDisposable(preferences.subscribeChange(key, () => this.restartSchedule(type, mode)))
      }
    }
  }

  protected override onReady(): void {
    this.active = true
    for (const type of AUTO_BACKUP_TYPES) this.restartSchedule(type, 'fromLastSyncTime')
  }

  protected override async onStop(): Promise<void> {
    this.active = false
    this.pendingRuns.clear()
    this.activeRun?.controller.abort(abortError('Automatic backup service stopped.'))
    for (const [type, schedule] of this.schedules) {
      this.removeTimer(type)
      schedule.generation += 1
      schedule.running = false
      schedule.retryCount = 0
      schedule.transientEvent = undefined
    }
    await this.activeRun?.ended
  }

  // ---- schedules --------------------------------------------------------------------------------------------------

  private restartSchedule(type: BackupTarget, mode: Mode): void {
    const schedule = this.schedules.get(type)!
    schedule.generation += 1
    schedule.retryCount = 0
    this.removeTimer(type)
    this.pendingRuns.delete(type)
    if (this.activeRun?.type === type) {
      this.activeRun.controller.abort(abortError('Automatic backup schedule changed.'))
    } else this.markStopped(type)
    this.scheduleNext(type, mode, schedule.generation)
  }

  private scheduleNext(type: BackupTarget, mode: Mode, generation: number, delay?: number): void {
    const schedule = this.schedules.get(type)!
    if (!this.active || generation !== schedule.generation) return
    this.removeTimer(type)
    const interval = readInterval(type)
    if (interval === undefined) {
      logger.debug('Automatic backup is disabled or incomplete', { type })
      return
    }
    const delayMs = delay ?? delayOf(mode, interval, schedule.lastSyncTime)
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
    if (!(await this.isDue(type))) return this.scheduleNext(type, 'fromLastSyncTime', generation)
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
      if (this.isEnabled(waiting, wanted)) this.scheduleNext(waiting, 'immediate', wanted)
    }
  }

  /**
   * Nutstore lets little traffic through in a month, so that a new start alone is no reason for a backup. An interval that began
   * with each start would never end on a computer that is switched off every night.
   */
  private async isDue(type: BackupTarget): Promise<boolean> {
    const schedule = this.schedules.get(type)!
    const interval = readInterval(type)
    if (type !== 'nutstore' || schedule.lastSyncTime !== undefined || interval === undefined) return true
    try {
      schedule.lastSyncTime = await backupManager.findLastTime(type)
    } catch (error) {
      logger.debug('The last backup is not known; the next one tells why', { type }, error)
    }
    return (schedule.lastSyncTime ?? 0) + interval <= Date.now()
  }

  /** Never fails. */
  private async runAttempt(type: BackupTarget, generation: number, signal: AbortSignal): Promise<void> {
    const schedule = this.schedules.get(type)!
    if (!schedule.running) {
      schedule.running = true
      this.emit({ type, status: 'running' })
    }
    const attempt = schedule.retryCount + 1
    logger.info('Starting automatic backup', { type, attempt, maxAttempts: MAX_ATTEMPTS })
    try {
      if (type === 'local') await assertLocalFolderIsThere()
      const { cleanupError } = await backupManager.backUpTo(type, { signal })
      if (!this.isEnabled(type, generation)) return this.markStopped(type)
      if (cleanupError) {
        const error = cleanupError.message
        logger.warn('Automatic backup completed but old backups could not be cleaned up', { type, error })
        this.finish(type, 'warning', { reason: 'cleanup_failed' })
      } else this.finish(type, 'succeeded')
    } catch (error) {
      if (!this.isEnabled(type, generation)) return this.markStopped(type)
      if (error instanceof BackupOperationBusyError) {
        logger.debug('Another backup operation is running; automatic backup postponed', { type })
        this.markStopped(type)
      } else if ((schedule.retryCount += 1) < MAX_ATTEMPTS) {
        const retry = schedule.retryCount
        const delayMs = 2 ** (retry - 1) * 10_000 - 3_000
        logger.warn('Automatic backup failed; retry scheduled', { type, retry, delayMs }, error)
        return this.scheduleNext(type, 'immediate', generation, delayMs)
      } else {
        logger.error('Automatic backup failed after all attempts', error)
        this.finish(type, 'failed', { errorMessage: getErrorMessage(error) })
      }
    }
    this.scheduleNext(type, 'fromNow', generation)
  }

  private finish(type: BackupTarget, status: Terminal, details: Partial<AutoBackupEvent> = {}): void {
    const now = Date.now()
    Object.assign(this.schedules.get(type)!, { lastSyncTime: now, retryCount: 0, running: false })
    this.emit({ type, status, timestamp: now, ...details })
  }

  private markStopped(type: BackupTarget): void {
    const schedule = this.schedules.get(type)!
    schedule.retryCount = 0
    if (!schedule.running) return
    schedule.running = false
    this.emit({ type, status: 'stopped' })
  }

  private emit(news: Omit<AutoBackupEvent, 'id'>): void {
    if (!this.active) return
    const event: AutoBackupEvent = { ...news, id: this.nextEventId++ }
    const schedule = this.schedules.get(event.type)!
    if (event.status === 'running' || event.status === 'stopped') schedule.transientEvent = event
    else {
      schedule.terminalEvent = event
      schedule.transientEvent = undefined
      if (event.status !== 'succeeded') schedule.pendingNotification = event
    }
    application
      .getReady('IpcApiService')
      ?.broadcastToType(WindowType.Main, 'backup.auto_sync_state_changed', event)
  }
}

/** In milliseconds; absent while there is nothing to do. */
function readInterval(type: BackupTarget): number | undefined {
  const preferences = application.get('PreferenceService')
  const interval = preferences.get(`data.backup.${type}.sync_interval`) * 60_000
  const isWanted = preferences.get(`data.backup.${type}.auto_sync`) && preferences.get(PLACES[type]) !== ''
  return isWanted && interval > 0 ? interval : undefined
}

function delayOf(mode: Mode, interval: number, lastSyncTime: number | undefined): number {
  if (mode === 'fromNow') return interval
  if (mode === 'immediate' || lastSyncTime === undefined) return INITIAL_DELAY_MS
  return Math.max(INITIAL_DELAY_MS, lastSyncTime + interval - Date.now())
}

const abortError = (message: string): Error => new DOMException(message, 'AbortError')
