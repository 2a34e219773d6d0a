import { statfs } from 'node:fs/promises'

import type { StorageHealth } from '@shared/ipc/bridge'
import { IpcChannel } from '@shared/ipc/IpcChannel'

import { application } from '../../core/application'
import { BaseService, type Disposable, Injectable } from '../../core/lifecycle'
import { loggerService } from '../../core/logger'
import { WindowType } from '../windows/windowTypes'

const logger = loggerService.withContext('StorageMonitor')

const GIB = 1024 ** 3
/** Enough to go on writing the database while the user makes room. */
const STORAGE_LOW_THRESHOLD_BYTES = GIB

/** Tells the main windows when the disk of the user data runs full, and when there is room again. */
@Injectable('StorageMonitorService')
export class StorageMonitorService extends BaseService {
  private health: StorageHealth = { level: 'ok', freeBytes: 0, totalBytes: 0, checkedAt: 0 }
  private next: { period: number; timer: Disposable } | undefined

  protected override onInit(): void {
    this.ipcHandle(IpcChannel.StorageMonitor_GetHealth, () => this.health)
  }

  protected override onReady(): void {
    void this.check() // The start doesn't wait for a disk that sleeps.
  }

  protected override onStop(): void {
    this.next = undefined
  }

  private async check(): Promise<void> {
    try {
      const { bsize, bavail, blocks } = await statfs(application.getPath('app.userdata'))
      this.applyHealth(bsize * bavail, bsize * blocks)
    } catch (error) {
      logger.error('Failed to read disk space via statfs', error)
    }
    if (this.isReady) this.scheduleNext()
  }

  private applyHealth(freeBytes: number, totalBytes: number): void {
    const previous = this.health.level
    const level = freeBytes < STORAGE_LOW_THRESHOLD_BYTES ? 'low' : 'ok'
    this.health = { level, freeBytes, totalBytes, checkedAt: Date.now() }
    if (level === previous) return
    logger.info(`Disk space health changed: ${previous} -> ${level}`, { freeBytes, totalBytes })
    application
      .get('WindowManager')
      .broadcastToType(WindowType.Main, IpcChannel.StorageMonitor_HealthChanged, this.health)
  }

  private scheduleNext(): void {
    const period = intervalForFree(this.health.freeBytes)
    if (this.next?.period === period) return
    this.next?.timer.dispose()
    this.next = { period, timer: this.registerInterval(() => this.check(), period) }
  }
}

/** The less room there is, the sooner it may be gone. */
function intervalForFree(freeBytes: number): number {
  if (freeBytes < GIB) return 60_000
  if (freeBytes < 5 * GIB) return 300_000
  return freeBytes < 20 * GIB ? 1_800_000 : 7_200_000
}
