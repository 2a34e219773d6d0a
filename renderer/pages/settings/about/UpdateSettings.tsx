import { RefreshCwIcon } from 'lucide-react'
import { useTranslation } from 'react-i18next'

import { SettingGroup, SettingSelect, SettingSwitch } from '@renderer/components/settings'
import UpdateDialogPopup from '@renderer/components/update/UpdateDialogPopup'
import { useAppUpdateState } from '@renderer/hooks/useAppUpdateState'
import { useIpcQuery } from '@renderer/hooks/useIpcQuery'
import { usePreference } from '@renderer/hooks/usePreference'
import { ipcApi } from '@renderer/services/ipcApi'

import { AboutActionRow } from './AboutActionRow'

/** How this program comes by its next versions. */
export function UpdateSettings() {
  const { t } = useTranslation()
  const [takesEarlyVersions] = usePreference('app.dist.test_plan.enabled')
  return (
    <SettingGroup>
      <SettingSwitch
        preference="app.dist.auto_update.enabled"
        label={t('settings.about.auto_update.title')}
        help={t('settings.about.auto_update.help')}
      />
      <SettingSwitch
        preference="app.dist.test_plan.enabled"
        label={t('settings.about.early_versions.title')}
        help={t('settings.about.early_versions.help')}
      />
      {takesEarlyVersions && (
        <SettingSelect
          preference="app.dist.test_plan.channel"
          label={t('settings.about.early_versions.channel')}
          options={[
            { value: 'rc', label: t('settings.about.early_versions.rc') },
            { value: 'beta', label: t('settings.about.early_versions.beta') },
          ]}
          placeholder={t('settings.about.early_versions.rc')}
        />
      )}
    </SettingGroup>
  )
}

/** Looks for a new version, shows it on its way, and offers it once it is there. */
export function UpdateRow() {
  const { t } = useTranslation()
  const { appUpdateState: state, updateAppUpdateState } = useAppUpdateState()
  const check = () => {
    updateAppUpdateState({ checking: true, manualCheck: true, ignore: false })
    // Events tell what comes of it.
    void ipcApi.request('app.updater.check').finally(() => updateAppUpdateState({ checking: false }))
  }
  const { info, checking, downloaded, downloading, downloadProgress } = state
  if (downloaded && info) {
    return (
      <AboutActionRow
        icon={RefreshCwIcon}
        title={t('update.message', { version: info.version })}
        actionLabel={t('settings.about.show_update')}
        onAction={() => void UpdateDialogPopup.show({ releaseInfo: info })}
      />
    )
  }
  return (
    <AboutActionRow
      icon={RefreshCwIcon}
      title={
        downloading && info
          ? t('settings.about.downloading', { version: info.version, percent: downloadProgress })
          : t('settings.about.updates')
      }
      actionLabel={t('settings.about.check_update')}
      isBusy={checking || downloading}
      onAction={check}
    />
  )
}

/** False where nothing can be updated, as in a checkout. */
export const useHasUpdater = (): boolean =>
  useIpcQuery('app.updater.is_available', undefined, { freshFor: Infinity }).data ?? false
