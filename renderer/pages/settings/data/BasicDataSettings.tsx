import { useTranslation } from 'react-i18next'

import { Button, popup, toast } from '@renderer/components/kit'
import { SettingGroup, SettingRow } from '@renderer/components/settings'
import { useAppInfo } from '@renderer/hooks/useAppInfo'
import { formatErrorMessage } from '@renderer/services/errors'
import { ipcApi } from '@renderer/services/ipcApi'
import { tellFailure } from '@renderer/services/tellFailure'

import { CleanupRow } from './cleanup/CleanupRow'

/** Where the data are, and the way to be rid of them. */
export function BasicDataSettings() {
  const { t } = useTranslation()
  const { data: info, error } = useAppInfo()

  const handleSelectAppDataPath = async () => {
    if (!info?.appDataPath) return
    const path = await window.api.file.selectFolder({
      title: t('settings.data.app_data.select_title'),
      properties: ['openDirectory', 'createDirectory'],
    })
    if (!path) return
    const inspection = await ipcApi.request('app.user_data_relocation.inspect', { path })
    if (!inspection.valid) return void toast.error(t(relocationError(inspection.reason)))
    await confirmRelocation(info.appDataPath, inspection.target, !inspection.targetEmpty)
  }

  const confirmRelocation = async (from: string, to: string, holdsFiles: boolean) => {
    const isConfirmed = await popup.confirm({
      title: t('settings.data.app_data.confirm_title'),
      content: (
        <div className="flex flex-col gap-3">
          <p>{t(`settings.data.app_data.confirm_${holdsFiles ? 'switch' : 'move'}`)}</p>
          <p className="font-mono text-xs break-all">
            {from}
            <br />→ {to}
          </p>
        </div>
      ),
      okText: t('settings.data.app_data.change'),
    })
    if (!isConfirmed) return
    try {
      await ipcApi.request('app.user_data_relocation.request', { path: to, copy: !holdsFiles })
    } catch (error) {
      const { code = '' } = error as { code?: string }
      tellFailure(new Error(t(relocationError(code)), { cause: error }), undefined, 'Failed to move the data')
    }
  }

  const handleDataReset = async () => {
    try {
      await ipcApi.request('app.data_reset.request')
    } catch (error) {
      tellFailure(error, 'settings.data.data_reset.error', 'Failed to reset the data')
    }
  }

  return (
    <SettingGroup>
      <SettingRow
        label={t('settings.data.app_data.title')}
        help={<span className="font-mono break-all select-text">{info?.appDataPath}</span>}
        error={error && formatErrorMessage(error)}
      >
        <Button
          variant="outline"
          size="sm"
          disabled={!info}
          onClick={() =>
            handleSelectAppDataPath().catch((error: unknown) => {
              tellFailure(
                error,
                'settings.data.app_data.path_change_failed',
                'Failed to look at the chosen folder',
              )
            })
          }
        >
          {t('settings.data.app_data.change')}
        </Button>
      </SettingRow>
      <CleanupRow />
      <SettingRow label={t('settings.data.data_reset.title')}>
        <Button variant="destructive" size="sm" onClick={() => void handleDataReset()}>
          {t('settings.data.data_reset.title')}
        </Button>
      </SettingRow>
    </SettingGroup>
  )
}

const RELOCATION_ERRORS: Record<string, string> = {
  source_given: 'select_error_given_path',
  target_root: 'select_error_root_path',
  same_path: 'select_error_same_path',
  target_inside_source: 'select_error_same_path',
  target_contains_source: 'select_error_same_path',
  target_protected: 'select_error_protected_path',
  target_in_use: 'select_error',
  target_not_empty: 'select_not_empty_dir',
  target_parent_unwritable: 'select_error_write_permission',
  source_missing: 'select_error_write_permission',
  target_not_directory: 'select_error_write_permission',
}

const relocationError = (reason: string): string =>
  `settings.data.app_data.${RELOCATION_ERRORS[reason] ?? 'path_change_failed'}`
