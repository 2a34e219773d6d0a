import { AiService } from './ai/AiService'
import { AiStreamManager } from './ai/stream/AiStreamManager'
import { DataApiService } from './data/api/DataApiService'
import { CacheService } from './data/CacheService'
import { DbService } from './data/db/DbService'
import { PreferenceService } from './data/PreferenceService'
import { PythonService } from './services/app/PythonService'
import { StorageMonitorService } from './services/app/StorageMonitorService'
import { IpcApiService } from './services/core/ipc/IpcApiService'
import { ThemeService } from './services/desktop/ThemeService'
import { PathService } from './services/files/PathService'
import { ProxyService } from './services/network/ProxyService'
import { JobManager } from './services/jobs/JobManager'
import { PowerService } from './services/power/PowerService'
import { SchedulerService } from './services/scheduler/SchedulerService'
import { MainWindowService } from './services/windows/MainWindowService'
import { WindowManager } from './services/windows/WindowManager'

/**
 * Every long-lived service of the main process, under its registration name. `application.get` is typed by
 * this list; among services that could start together, those above start first.
 */
export const serviceList = {
  DbService,
  CacheService,
  PreferenceService,
  DataApiService,
  IpcApiService,
  ThemeService,
  ProxyService,
  PathService,
  StorageMonitorService,
  PythonService,
  SchedulerService,
  PowerService,
  JobManager,
  AiService,
  AiStreamManager,
  WindowManager,
  MainWindowService,
}

export type Services = { [Name in keyof typeof serviceList]: (typeof serviceList)[Name]['prototype'] }
export type ServiceName = keyof Services
