import type { PreferenceKey, Preferences } from '@shared/data/preference'
import type { ComponentProps } from 'react'

import { Switch } from '@renderer/components/kit'

import { SettingRow } from './SettingLayout'
import { useSetting } from './useSetting'

type SwitchKey = { [Key in PreferenceKey]: Preferences[Key] extends boolean ? Key : never }[PreferenceKey]

interface SettingToggleProps extends Omit<ComponentProps<typeof SettingRow>, 'children' | 'onChange'> {
  isOn: boolean
  disabled?: boolean
  onChange: (isOn: boolean) => unknown
}

/** The row of something that is on or off. */
export function SettingToggle({ isOn, disabled, onChange, ...row }: SettingToggleProps) {
  return (
    <SettingRow {...row}>
      {(field) => (
        <Switch
          {...field}
          size="sm"
          checked={isOn}
          disabled={disabled}
          onCheckedChange={(on) => void onChange(on)}
        />
      )}
    </SettingRow>
  )
}

interface SettingSwitchProps extends Omit<SettingToggleProps, 'isOn' | 'onChange'> {
  preference: SwitchKey
}

/** The same for a setting. */
export function SettingSwitch({ preference, ...row }: SettingSwitchProps) {
  const [isOn, setIsOn] = useSetting(preference)
  return <SettingToggle {...row} isOn={isOn} onChange={setIsOn} />
}
