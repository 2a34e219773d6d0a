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
  /** Text while no option is selected. */
  placeholder?: string
  /** The edge of the field with which the list is aligned. */
  align?: 'start' | 'end'
}

/** A select field for a plain list of options. The parts of `Select` are for lists with more in them. */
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
