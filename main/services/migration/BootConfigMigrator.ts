import { isDeepStrictEqual } from 'node:util'

import { type BootConfigKey, DefaultBootConfig } from '@shared/data/bootConfig'

import { application } from '../../core/application'
import { bootConfigService } from '../../core/bootConfig'
import { getNormalizedExecutablePath } from '../../core/userDataLocation'
import {
  BOOT_CONFIG_DEXIE_SETTINGS_MAPPINGS,
  BOOT_CONFIG_ELECTRON_STORE_MAPPINGS,
  BOOT_CONFIG_LOCALSTORAGE_MAPPINGS,
  BOOT_CONFIG_REDUX_STORE_MAPPINGS,
} from '../../data/migration/settings/BootConfigMappings'
import { copySimpleSettings } from '../../data/migration/settings/SettingMapping'
import type { MigrationContext, Migrator } from '../../data/migration/types'
import { usesInstalledData } from '../userData/installation'
import { LegacyHomeConfigReader } from '../userData/LegacyHomeConfigReader'

const HARDWARE = 'app.disable_hardware_acceleration'
const FOLDERS = 'app.user_data_path'
const MAPPINGS = {
  electronStore: BOOT_CONFIG_ELECTRON_STORE_MAPPINGS,
  localStorage: BOOT_CONFIG_LOCALSTORAGE_MAPPINGS,
  dexieSettings: BOOT_CONFIG_DEXIE_SETTINGS_MAPPINGS,
  reduxState: BOOT_CONFIG_REDUX_STORE_MAPPINGS,
}

/**
 * The few settings that are needed before the database opens, and lie outside of it. The last of all: a run that fails
 * before has changed nothing.
 */
export class BootConfigMigrator implements Migrator {
  readonly id = 'boot_config'
  private settings = new Map<string, unknown>()
  private folders: Record<string, string> = {}

  prepare({ old }: MigrationContext): number {
    this.settings = new Map(copySimpleSettings(old, MAPPINGS, DefaultBootConfig))
    // Nobody knows how it was called, but hardly anything else can be meant.
    const isMeant = (key: string) => /disable.*hardware.*acceleration/i.test(key)
    const isOff = (key: string) => isMeant(key) && old.electronStore.get(key) === true
    if ([...old.electronStore.keys()].some(isOff)) this.settings.set(HARDWARE, true)
    if (usesInstalledData()) {
      const config = application.getPath('zentri.config', 'config.json')
      this.folders = new LegacyHomeConfigReader(config).getUserDataPath() ?? {}
      // Where this program has its data was settled when they were found.
      delete this.folders[getNormalizedExecutablePath()]
    }
    return this.settings.size + Object.keys(this.folders).length
  }

  execute(): void {
    if (this.settings.size + Object.keys(this.folders).length === 0) return
    for (const [key, value] of this.settings) bootConfigService.set(key as BootConfigKey, value as never)
    bootConfigService.set(FOLDERS, { ...this.folders, ...bootConfigService.get(FOLDERS) })
    bootConfigService.persist()
  }

  validate(): number {
    const known = bootConfigService.get(FOLDERS)
    const isStored = ([key, value]: [string, unknown]) =>
      isDeepStrictEqual(bootConfigService.get(key as BootConfigKey), value)
    return (
      [...this.settings].filter(isStored).length +
      Object.keys(this.folders).filter((executable) => executable in known).length
    )
  }
}
