import type { PreferenceKey, Preferences } from '@shared/data/preference'
import type { ComponentProps } from 'react'

import { EditableNumber } from '@renderer/components/kit'

import { SettingRow } from './SettingLayout'
import { useSetting } from './useSetting'

type NumberKey = { [Key in PreferenceKey]: Preferences[Key] extends number ? Key : never }[PreferenceKey]

interface SettingNumberProps extends Omit<ComponentProps<typeof SettingRow>, 'children'> {
  preference: NumberKey
  min: number
  max?: number
  step?: number
  suffix?: string
  /** What an emptied field stands for; without it the field keeps its number. */
  whenEmpty?: number
}

/** The row of a setting that is a whole number. */
export function SettingNumber({ preference, min, max, step, suffix, whenEmpty, ...row }: SettingNumberProps) {
  const [value, store] = useSetting(preference)
  return (
    <SettingRow {...row}>
      {({ id, 'aria-describedby': describedBy }) => (
        <EditableNumber
          id={id}
          aria-describedby={describedBy}
          size="small"
          className="[&>input]:text-sm"
          align="end"
          precision={0}
          changeOnBlur
          {...{ min, max, step, suffix }}
          value={Math.max(min, value)}
          onChange={(next) => {
            const chosen = next ?? whenEmpty
            if (chosen !== undefined) void store(chosen as Preferences[NumberKey])
          }}
        />
      )}
    </SettingRow>
  )
}
