import { useTranslation } from 'react-i18next'

import { InfoTooltip } from '@renderer/components/kit'
import { SettingGroup, SettingsContentColumn, SettingSwitch } from '@renderer/components/settings'

/** Which notices of the desktop the application may show. */
export function NotificationSettings() {
  const { t } = useTranslation()
  const answers = (
    <span className="flex items-center gap-1.5">
      {t('settings.notification.assistant')}
      <InfoTooltip content={t('notification.tip')} ariaLabel={t('notification.tip')} />
    </span>
  )
  return (
    <SettingsContentColumn title={t('settings.menu.notifications')}>
      <SettingGroup>
        <SettingSwitch preference="app.notification.assistant.enabled" label={answers} />
        <SettingSwitch
          preference="app.notification.backup.enabled"
          label={t('settings.notification.backup')}
        />
        <SettingSwitch
          preference="app.notification.knowledge.enabled"
          label={t('settings.notification.knowledge_embed')}
        />
      </SettingGroup>
    </SettingsContentColumn>
  )
}
