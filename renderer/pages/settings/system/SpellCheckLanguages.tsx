import { DICTIONARIES } from '@shared/data/preference/dictionaries'
import { useTranslation } from 'react-i18next'

import { Combobox } from '@renderer/components/kit'
import { SettingRow, useSetting } from '@renderer/components/settings'
import { compareNames, formatLanguage } from '@renderer/i18n/formats'

export function SpellCheckLanguages() {
  const { t } = useTranslation()
  const [isOn] = useSetting('app.spell_check.enabled')
  const [languages, store] = useSetting('app.spell_check.languages')
  if (!isOn) return null

  const options = [...new Set([...DICTIONARIES, ...languages])]
    .map((code) => ({ value: code, label: formatLanguage(code) ?? code }))
    .toSorted((a, b) => compareNames(a.label, b.label))
  return (
    <SettingRow label={t('settings.system.spell_check_languages')}>
      {(field) => (
        <Combobox
          {...field}
          multiple
          size="sm"
          width={256}
          className="text-sm"
          popoverAlign="end"
          placeholder={t('settings.theme.system')}
          options={options}
          value={languages}
          onChange={(next) => void store(next)}
        />
      )}
    </SettingRow>
  )
}
