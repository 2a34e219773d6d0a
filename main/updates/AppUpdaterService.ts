import { randomUUID } from 'node:crypto'
import { accessSync, constants, mkdirSync } from 'node:fs'

import { describeFailure } from '@shared/errors/failureKinds'
import type { AppUpdaterEvents, appUpdaterRoutes, ReleaseInfo } from '@shared/ipc/appUpdater'
import type { IpcEvents, IpcOutput } from '@shared/ipc'
import type { HandlersOf } from '@shared/ipc/define'
import { toError } from '@shared/utils/errorMessage'

import { application } from '../core/application'
import { STARTER, UPDATES_FOLDER } from '../core/installation/installation'
import { BaseService, DependsOn, Injectable, Phase, ServicePhase, toDisposable } from '../core/lifecycle'
import { loggerService } from '../core/logger'
import { isPortable } from '../core/platform'
import { PROGRAM_VERSION, UPDATE_SOURCE } from '../core/program'
import { computeBackoff, type RetryPolicy } from '../services/jobs/retryPolicy'
import { regionService } from '../services/network/regionService'
import { WindowType } from '../services/windows/windowTypes'
import type { Release } from './release'
import { selectReleaseNotes } from './releaseNotes'
import { UpdateClient } from './UpdateClient'

const logger = loggerService.withContext('AppUpdaterService')

const SCHEDULE_ID = 'app-updater:auto-check'
const CHECK_INTERVAL_MS = 4 * 60 * 60_000
const JITTER = 0.15
const FIRST_CHECK_MS = 5000
const RETRIES: RetryPolicy = {
  maxAttempts: 1,
  backoff: 'exponential',
  baseDelayMs: 5 * 60_000,
  maxDelayMs: 60 * 60_000,
}

type CheckResult = IpcOutput<'app.updater.check'>

/** Keeps the installed program current. */
@Injectable('AppUpdaterService')
@ServicePhase(Phase.WhenReady)
@DependsOn(['WindowManager', 'SchedulerService', 'PreferenceService', 'CacheService', 'IpcApiService'])
export class AppUpdaterService extends BaseService {
  private readonly preferences = application.get('PreferenceService')
  private readonly scheduler = application.get('SchedulerService')
  private readonly client = createClient()
  private download: { version: string; cancel: AbortController } | undefined
  /** The version that is downloaded, and used when the person says so. */
  private waiting: string | undefined
  private failures = 0
  private isShuttingDown = false

  get isAvailable(): boolean {
    return this.client !== undefined
  }

  protected override onInit(): void {
    const channel = ['app.dist.test_plan.enabled', 'app.dist.test_plan.channel'] as const
    this.registerDisposable(this.preferences.subscribeMultipleChanges(channel, () => this.changeChannel()))
    this.registerDisposable(toDisposable(() => this.scheduler.unregister(SCHEDULE_ID)))
  }

  protected override onAllReady(): void {
    if (!this.client) return
    const power = application.get('PowerService')
    this.registerDisposable(power.registerShutdownHandler(() => void (this.isShuttingDown = true)))
    this.scheduleCheck(FIRST_CHECK_MS)
  }

  protected override onStop(): void {
    this.cancelDownload()
  }

  // ---- what windows ask -------------------------------------------------------------------------------

  async checkForUpdates(): Promise<CheckResult> {
    try {
      return await this.performUpdateCheck()
    } catch (error) {
      logger.error('Failed to check for update:', error)
      return { currentVersion: PROGRAM_VERSION, updateInfo: null }
    }
  }

  quitAndInstall(): void {
    if (!this.waiting) throw new Error('No update has been downloaded')
    this.client?.use(this.waiting)
    this.waiting = undefined
    application.markQuitting()
    setImmediate(() => void application.restart()) // The page gets its answer first.
  }

  // ---- looking for a newer version --------------------------------------------------------------------

  private scheduleCheck(delayMs: number): void {
    this.scheduler.registerSchedule(SCHEDULE_ID, { kind: 'once', at: Date.now() + delayMs }, () =>
      this.runScheduledUpdateCheck(),
    )
  }

  private async runScheduledUpdateCheck(): Promise<void> {
    try {
      if (this.preferences.get('app.dist.auto_update.enabled')) await this.performUpdateCheck()
      this.failures = 0
      this.scheduleCheck(Math.round(CHECK_INTERVAL_MS * (1 + (2 * Math.random() - 1) * JITTER)))
    } catch (error) {
      this.failures += 1
      const delay = computeBackoff(RETRIES, this.failures)
      logger.warn(`scheduled update check failed, backing off for ${delay}ms`, error)
      this.scheduleCheck(delay)
    }
  }

  private async performUpdateCheck(): Promise<CheckResult> {
    const nothing = { currentVersion: PROGRAM_VERSION, updateInfo: null }
    if (!this.client) return nothing
    try {
      const channel = this.chooseChannel()
      const release = await this.client.find(channel, await this.getUpdateHeaders(channel))
      logger.info(
        `update check result: ${release !== undefined}, channel: ${channel}, currentVersion: ${PROGRAM_VERSION}`,
      )
      if (!release) {
        this.tell('app.updater.not_available', undefined)
        if (!this.download) await this.client.tidy()
        return nothing
      }
      const info = this.describe(release)
      // Who has been told doesn't hear it again every few hours.
      if (release.version !== this.waiting && release.version !== this.download?.version) {
        logger.info('update available', { version: release.version })
        this.tell('app.updater.available', info)
      }
      void this.fetchUpdate(this.client, release, info)
      return { currentVersion: PROGRAM_VERSION, updateInfo: info }
    } catch (error) {
      this.tellFailure(error)
      throw error
    }
  }

  private chooseChannel(): string {
    if (!this.preferences.get('app.dist.test_plan.enabled')) return 'latest'
    return this.preferences.get('app.dist.test_plan.channel') || 'rc'
  }

  private async getUpdateHeaders(channel: string): Promise<Record<string, string>> {
    const country = await regionService.getCountry()
    const region = country?.toLowerCase() === 'cn' ? 'cn' : 'global'
    const isTester = this.preferences.get('app.dist.test_plan.enabled')
    logger.info(
      `Using managed update feed for version ${PROGRAM_VERSION}, testPlan: ${isTester}, channel: ${channel}, region: ${region} (IP country: ${country})`,
    )
    return {
      'User-Agent': `Vorelith/${PROGRAM_VERSION}`,
      'Cache-Control': 'no-cache',
      'Client-Id': this.getClientId(),
      'App-Name': 'zentri-studio',
      'App-Version': `v${PROGRAM_VERSION}`,
      OS: process.platform,
      'X-Region': region,
    }
  }

  private getClientId(): string {
    const cache = application.get('CacheService')
    if (!cache.getPersist('app.client_id')) cache.setPersist('app.client_id', randomUUID())
    return cache.getPersist('app.client_id')
  }

  // ---- bringing it ------------------------------------------------------------------------------------

  private async fetchUpdate(client: UpdateClient, release: Release, info: ReleaseInfo): Promise<void> {
    const { version } = release
    if (this.download?.version === version || this.isShuttingDown) return
    this.cancelDownload()
    const download = { version, cancel: new AbortController() }
    this.download = download
    try {
      await client.place(release, download.cancel.signal, (progress) =>
        this.tell('app.updater.download_progress', { percent: Math.floor(100 * progress) }),
      )
      this.waiting = version
      logger.info('update downloaded', { version })
      this.tell('app.updater.downloaded', info)
    } catch (error) {
      if (!download.cancel.signal.aborted) this.tellFailure(error)
    } finally {
      if (this.download === download) this.download = undefined
    }
  }

  /** Pages follow the download until they hear what becomes of it. */
  private changeChannel(): void {
    if (!this.download) return
    this.cancelDownload()
    void this.checkForUpdates()
  }

  private cancelDownload(): void {
    this.download?.cancel.abort()
    this.download = undefined
  }

  // ---- telling windows --------------------------------------------------------------------------------

  private describe({ version, notes, date }: Release): ReleaseInfo {
    const language = this.preferences.get('app.language')
    return { version, releaseNotes: selectReleaseNotes(notes, language), releaseDate: date }
  }

  private tellFailure(error: unknown): void {
    logger.error('update error', error)
    const failure = toError(error)
    this.tell('app.updater.error', { message: failure.message, kind: describeFailure(failure).kind })
  }

  private tell<Event extends keyof AppUpdaterEvents>(event: Event, payload: IpcEvents[Event]): void {
    // The settings may stand in a window of their own.
    for (const type of [WindowType.Main, WindowType.SubWindow])
      application.get('IpcApiService').broadcastToType(type, event, payload)
  }
}

/** Nothing where this program can't replace itself. */
function createClient(): UpdateClient | undefined {
  if (!STARTER || !UPDATE_SOURCE || isPortable) return undefined
  try {
    mkdirSync(UPDATES_FOLDER, { recursive: true })
    accessSync(UPDATES_FOLDER, constants.W_OK)
  } catch (error) {
    logger.warn('Vorelith was installed by somebody else, who has to update it', error)
    return undefined
  }
  return new UpdateClient(UPDATE_SOURCE, UPDATES_FOLDER, PROGRAM_VERSION)
}

export const appUpdaterHandlers: HandlersOf<typeof appUpdaterRoutes> = {
  'app.updater.is_available': () => application.get('AppUpdaterService').isAvailable,
  'app.updater.check': () => application.get('AppUpdaterService').checkForUpdates(),
  'app.updater.quit_and_install': () => application.get('AppUpdaterService').quitAndInstall(),
}
