import type { PreferenceKey, Preferences } from '@shared/data/preference'
import type { ComponentProps, ReactNode } from 'react'

import { OptionSelect } from '@renderer/components/kit'

import { SettingRow } from './SettingLayout'
import { useSetting } from './useSetting'

type Row = Omit<ComponentProps<typeof SettingRow>, 'children' | 'onChange'>
type Field<Value extends string> = ComponentProps<typeof OptionSelect<Value>>

interface SettingChoiceProps<Value extends string>
  extends Row, Pick<Field<Value>, 'value' | 'options' | 'placeholder' | 'disabled'> {
  /** Where the fields around it are wider. */
  fieldClassName?: string
  onChange: (value: Value) => unknown
}

/** The row of something that is one of a few. */
export function SettingChoice<Value extends string>({
  value,
  options,
  placeholder,
  disabled,
  fieldClassName = 'max-w-full min-w-44',
  onChange,
  ...row
}: SettingChoiceProps<Value>) {
  return (
    <SettingRow {...row}>
      {(field) => (
        <OptionSelect
          {...field}
          size="sm"
          className={fieldClassName}
          align="end"
          value={value}
          options={options}
          placeholder={placeholder}
          disabled={disabled}
          onValueChange={(chosen) => void onChange(chosen)}
        />
      )}
    </SettingRow>
  )
}

interface SettingSelectProps<Key extends PreferenceKey> extends Row {
  preference: Key
  options: readonly { value: Preferences[Key]; label: ReactNode }[]
  /** While none of them is chosen. */
  placeholder?: string
}

/** The same for a setting. */
export function SettingSelect<Key extends PreferenceKey>({
  preference,
  options,
  ...row
}: SettingSelectProps<Key>) {
  const [value, store] = useSetting(preference)
  // Only a choice of its own shows a value that isn't set; otherwise the placeholder does.
  const isUnset = value === null && !options.some((option) => option.value === null)
  const choose = (text: string) => {
    const option = options.find((other) => String(other.value) === text)
    if (option) return store(option.value)
  }
  return (
    <SettingChoice
      {...row}
      value={isUnset ? '' : String(value)}
      options={options.map((option) => ({ value: String(option.value), label: option.label }))}
      onChange={choose}
    />
  )
}
