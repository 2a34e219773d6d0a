import { useTranslation } from 'react-i18next'

import { Combobox } from '@renderer/components/kit'
import { SettingRow, useSetting } from '@renderer/components/settings'
import { compareNames, formatLanguage } from '@renderer/i18n/formats'

/** The dictionaries that browsers offer. */
const DICTIONARIES = (
  'af bg ca cs cy da de el en-AU en-CA en-GB en-US es et fa fo fr he hi hr hu hy id it ko lt lv nb nl pl pt-BR ' +
  'pt-PT ro ru sh sk sl sq sr sv ta tg tr uk vi'
).split(' ')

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
