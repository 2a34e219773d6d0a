import { useTranslation } from 'react-i18next'

import { SettingToggle } from '@renderer/components/settings'
import { usePreference } from '@renderer/hooks/usePreference'
import { ipcApi } from '@renderer/services/ipcApi'
import { tellFailure } from '@renderer/services/tellFailure'

/** The system has to know of it as well, so the main process stores it. */
export function LaunchAtLogin() {
  const { t } = useTranslation()
  const [isOn] = usePreference('app.launch_at_login')
  const change = (on: boolean) =>
    ipcApi.request('app.set_launch_on_boot', on).catch((error: unknown) => {
      tellFailure(error, 'settings.save_failed')
    })
  return <SettingToggle label={t('settings.system.launch_at_login')} isOn={isOn} onChange={change} />
}
