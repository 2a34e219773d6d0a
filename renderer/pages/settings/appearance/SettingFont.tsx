import { useTranslation } from 'react-i18next'

import { Combobox } from '@renderer/components/kit'
import { SettingRow, useSetting } from '@renderer/components/settings'

interface SettingFontProps {
  preference: 'ui.theme_user.font_family' | 'ui.theme_user.code_font_family'
  label: string
  installed: readonly string[] | undefined
}

/** No font is called so. The keyboard doesn't reach an option without a value. */
const STANDARD = '-'

export function SettingFont({ preference, label, installed }: SettingFontProps) {
  const { t } = useTranslation()
  const [family, store] = useSetting(preference)
  const isMissing = Boolean(family && installed && !installed.includes(family))
  const families = [...(installed ?? []), ...(family && !installed?.includes(family) ? [family] : [])]
  const options = [
    { value: STANDARD, label: t('settings.appearance.standard_font') },
    ...families.map((name) => ({ value: name, label: name })),
  ]
  return (
    <SettingRow label={label} error={isMissing && t('settings.appearance.font_missing', { font: family })}>
      {(field) => (
        <Combobox
          {...field}
          size="sm"
          width={208}
          className="text-sm"
          popoverAlign="end"
          options={options}
          value={family || STANDARD}
          onChange={(name) => void store(name === STANDARD ? '' : name)}
        />
      )}
    </SettingRow>
  )
}
