import { useTranslation } from 'react-i18next'

import { Button } from '@renderer/components/kit'
import { SettingGroup, SettingRow } from '@renderer/components/settings'
import { openSettingsTab } from '@renderer/shell/navigation/openSettingsTab'

/** This computer wants no key and no address, only its model. */
export function LocalEmbeddingSettings() {
  const { t } = useTranslation()
  return (
    <SettingGroup>
      <SettingRow
        label={t('settings.dependencies.localModels.embedding.name')}
        help={t('settings.dependencies.localModels.embedding.subtitle')}
      >
        <Button size="sm" variant="outline" onClick={() => openSettingsTab('/settings/local-models')}>
          {t('common.go_to_settings')}
        </Button>
      </SettingRow>
    </SettingGroup>
  )
}
