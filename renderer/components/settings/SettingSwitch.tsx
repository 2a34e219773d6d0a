import type { PreferenceKey, Preferences } from '@shared/data/preference'
import type { ComponentProps } from 'react'

import { Switch } from '@renderer/components/kit'

import { SettingRow } from './SettingLayout'
import { useSetting } from './useSetting'

type SwitchKey = { [Key in PreferenceKey]: Preferences[Key] extends boolean ? Key : never }[PreferenceKey]

interface SettingSwitchProps extends Omit<ComponentProps<typeof SettingRow>, 'children'> {
  preference: SwitchKey
  disabled?: boolean
}

/** The row of a setting that is on or off. */
export function SettingSwitch({ preference, disabled, ...row }: SettingSwitchProps) {
  const [isOn, setIsOn] = useSetting(preference)
  return (
    <SettingRow {...row}>
      {(field) => (
        <Switch
          {...field}
          size="sm"
          checked={isOn}
          disabled={disabled}
          onCheckedChange={(on) => void setIsOn(on)}
        />
      )}
    </SettingRow>
  )
}
