import { application } from '../../core/application'
import { bootConfigService } from '../../core/bootConfig'
import { getNormalizedExecutablePath } from '../../core/userDataLocation'
import type { MigrationContext, Migrator } from '../../data/migration/types'
import { usesInstalledData } from '../userData/installation'
import { LegacyHomeConfigReader } from '../userData/LegacyHomeConfigReader'

const HARDWARE = 'app.disable_hardware_acceleration'
const FOLDERS = 'app.user_data_path'

/**
 * The few settings that are needed before the database opens, and lie outside of it. The last of all: a run that fails
 * before has changed nothing.
 */
export class BootConfigMigrator implements Migrator {
  readonly id = 'boot_config'
  private isHardwareOff = false
  private folders: Record<string, string> = {}

  prepare({ old }: MigrationContext): number {
    // Nobody knows how it was called, but hardly anything else can be meant.
    const isMeant = (key: string) => /disable.*hardware.*acceleration/i.test(key)
    this.isHardwareOff = [...old.electronStore.keys()].some(
      (key) => isMeant(key) && old.electronStore.get(key) === true,
    )
    if (usesInstalledData()) {
      const config = application.getPath('zentri.config', 'config.json')
      this.folders = new LegacyHomeConfigReader(config).getUserDataPath() ?? {}
      // Where this program has its data was settled when they were found.
      delete this.folders[getNormalizedExecutablePath()]
    }
    return this.count(() => true)
  }

  execute(): void {
    if (this.count(() => true) === 0) return
    if (this.isHardwareOff) bootConfigService.set(HARDWARE, true)
    bootConfigService.set(FOLDERS, { ...this.folders, ...bootConfigService.get(FOLDERS) })
    bootConfigService.persist()
  }

  validate(): number {
    const known = bootConfigService.get(FOLDERS)
    return this.count((executable) => executable in known)
  }

  private count(isThere: (executable: string) => boolean): number {
    return Number(this.isHardwareOff) + Object.keys(this.folders).filter(isThere).length
  }
}
