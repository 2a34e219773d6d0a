import type { PreferenceKey, Preferences } from '@shared/data/preference'
import type { ComponentProps, ReactNode } from 'react'

import { OptionSelect } from '@renderer/components/kit'

import { SettingRow } from './SettingLayout'
import { useSetting } from './useSetting'

interface SettingSelectProps<Key extends PreferenceKey> extends Omit<
  ComponentProps<typeof SettingRow>,
  'children'
> {
  preference: Key
  options: readonly { value: Preferences[Key]; label: ReactNode }[]
  /** While none of them is chosen. */
  placeholder?: string
}

/** The row of a setting that is one of a few. */
export function SettingSelect<Key extends PreferenceKey>({
  preference,
  options,
  placeholder,
  ...row
}: SettingSelectProps<Key>) {
  const [value, store] = useSetting(preference)
  // Only a choice of its own shows a value that isn't set; otherwise the placeholder does.
  const isUnset = value === null && !options.some((option) => option.value === null)
  const choose = (text: string) => {
    const option = options.find((other) => String(other.value) === text)
    if (option) void store(option.value)
  }
  return (
    <SettingRow {...row}>
      {(field) => (
        <OptionSelect
          {...field}
          size="sm"
          className="max-w-full min-w-44"
          align="end"
          value={isUnset ? '' : String(value)}
          placeholder={placeholder}
          options={options.map((option) => ({ value: String(option.value), label: option.label }))}
          onValueChange={choose}
        />
      )}
    </SettingRow>
  )
}
