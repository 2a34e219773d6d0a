import { useTranslation } from 'react-i18next'

import { toast } from '@renderer/components/kit'
import { useMultiplePreferences } from '@renderer/hooks/usePreference'
import { ipcApi } from '@renderer/services/ipcApi'
import { loggerService } from '@renderer/services/LoggerService'

import { FolderRow } from '../FolderRow'

const logger = loggerService.withContext('LocalBackupSettings')

const DAY = 24 * 60
/** A backup a day would fill the disk. */
const KEPT = 10

/** The folder of automatic backups. Choosing one switches them on. */
export function LocalFolder() {
  const { t } = useTranslation()
  const [{ folder, interval }, store] = useMultiplePreferences({
    folder: 'data.backup.local.dir',
    isOn: 'data.backup.local.auto_sync',
    interval: 'data.backup.local.sync_interval',
    kept: 'data.backup.local.max_backups',
  })

  const handleBrowseDirectory = async () => {
    const chosen = await window.api.select({
      title: t('settings.data.local.directory.select_title'),
      properties: ['openDirectory', 'createDirectory'],
    })
    if (!chosen || chosen === folder) return
    const fault = await findFault(chosen)
    if (fault) return void toast.error(t(`settings.data.local.directory.${fault}`))
    if (interval) return store({ folder: chosen, isOn: true })
    await store({ folder: chosen })
    // Where there are some already, nobody has said that old ones may go: they may be there to be restored.
    const isNew = (await ipcApi.request('backup.list', { target: 'local' })).length === 0
    await store({ isOn: true, interval: DAY, ...(isNew && { kept: KEPT }) })
  }
  const logFailure = (error: unknown) => logger.error('Failed to select directory:', error)

  return (
    <FolderRow
      label={t('settings.data.local.directory.label')}
      folder={folder}
      noneText={t('settings.data.local.directory.none')}
      onChoose={() => handleBrowseDirectory().catch(logFailure)}
      onClear={() => store({ folder: '', isOn: false }).catch(logFailure)}
    />
  )
}

/** Backups beside the data would go with them. */
async function findFault(chosen: string): Promise<string | undefined> {
  const { isPathInside, resolvePath, hasWritePermission } = window.api
  const folder = await resolvePath(chosen)
  const { appDataPath, installPath } = await ipcApi.request('app.get_info')
  const isWithin = async (place: string) => folder === place || (await isPathInside(folder, place))
  if (await isWithin(appDataPath)) return 'select_error_app_data_path'
  if (await isWithin(installPath)) return 'select_error_in_app_install_path'
  return (await hasWritePermission(folder)) ? undefined : 'select_error_write_permission'
}
