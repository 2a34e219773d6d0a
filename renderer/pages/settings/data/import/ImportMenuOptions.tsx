import { useTranslation } from 'react-i18next'

import { Button } from '@renderer/components/kit'
import { SettingGroup, SettingRow } from '@renderer/components/settings'

import { ImportPopup } from './ImportPopup'

/** Conversations from elsewhere. */
export function ImportMenuOptions() {
  const { t } = useTranslation()
  return (
    <SettingGroup title={t('settings.data.import_settings.title')}>
      {(['chatgpt', 'claude'] as const).map((source) => (
        <SettingRow key={source} label={t(`settings.data.import_settings.${source}`)}>
          <Button variant="outline" size="sm" onClick={() => void ImportPopup.show({ source })}>
            {t('settings.data.import_settings.button')}
          </Button>
        </SettingRow>
      ))}
    </SettingGroup>
  )
}
