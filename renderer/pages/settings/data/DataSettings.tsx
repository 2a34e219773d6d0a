import { useTranslation } from 'react-i18next'

import { SettingsContentColumn } from '@renderer/components/settings'

import { BackupSettings } from './backup/BackupSettings'
import { TargetSettings } from './backup/TargetSettings'
import { BasicDataSettings } from './BasicDataSettings'
import { ExportSettings } from './ExportSettings'
import { ImportMenuOptions } from './import/ImportMenuOptions'
import { ObsidianSettings } from './ObsidianSettings'

/** Everything about the data themselves: copies of them, where they are, what comes in. */
export function DataSettings() {
  const { t } = useTranslation()
  return (
    <SettingsContentColumn title={t('settings.menu.data')}>
      <BackupSettings />
      <TargetSettings />
      <ImportMenuOptions />
      <ExportSettings />
      <ObsidianSettings />
      <BasicDataSettings />
    </SettingsContentColumn>
  )
}
