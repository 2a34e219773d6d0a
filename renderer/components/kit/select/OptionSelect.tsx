import type { ReactNode } from 'react'

import {
  Select,
  SelectContent,
  SelectItem,
  SelectTrigger,
  type SelectTriggerProps,
  SelectValue,
} from './Select'

export interface SelectOption<Value extends string = string> {
  value: Value
  label: ReactNode
  disabled?: boolean
}

interface OptionSelectProps<Value extends string> extends Omit<SelectTriggerProps, 'value'> {
  options: readonly SelectOption<Value>[]
  value: Value | null | undefined
  onValueChange: (value: Value) => void
  /** While none of them is chosen. */
  placeholder?: string
  /** On which side the list is in line with the field. */
  align?: 'start' | 'end'
}

/** One choice from a short list of options. The parts of `Select` are for lists that have more in them. */
export function OptionSelect<Value extends string>({
  options,
  value,
  onValueChange,
  placeholder,
  align,
  disabled,
  ...trigger
}: OptionSelectProps<Value>) {
  return (
    <Select
      value={value ?? ''}
      disabled={disabled}
      onValueChange={(chosen) => onValueChange(chosen as Value)}
    >
      <SelectTrigger disabled={disabled} {...trigger}>
        <SelectValue placeholder={placeholder} />
      </SelectTrigger>
      <SelectContent align={align}>
        {options.map((option) => (
          <SelectItem key={option.value} value={option.value} disabled={option.disabled}>
            {option.label}
          </SelectItem>
        ))}
      </SelectContent>
    </Select>
  )
}
