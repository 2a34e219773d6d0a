import {
  ChevronDownIcon,
  ChevronLeftIcon,
  ChevronRightIcon,
  ChevronUpIcon,
  type LucideProps,
} from 'lucide-react'
import type { ChangeEvent, ChangeEventHandler, CSSProperties } from 'react'

import { cn } from '../classes'
import { Input } from '../input/Input'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '../select/Select'

interface CalendarDropdownProps {
  value?: number | string | readonly string[] | undefined
  /** The calendar's own handler, which expects the event of a plain select element. */
  onChange?: ChangeEventHandler<HTMLSelectElement> | undefined
  options?: readonly { value: number; label: string; disabled: boolean }[] | undefined
  disabled?: boolean | undefined
  className?: string | undefined
  style?: CSSProperties | undefined
  'aria-label'?: string | undefined
}

/** Dropdown for the month or year of a calendar, made of the kit's own `Select`. */
export function CalendarDropdown({
  value,
  onChange,
  options = [],
  disabled,
  className,
  style,
  'aria-label': label,
}: CalendarDropdownProps) {
  const change = (text: string) => onChange?.({ target: { value: text } } as ChangeEvent<HTMLSelectElement>)
  return (
    <Select
      value={value === undefined ? undefined : String(value)}
      onValueChange={change}
      disabled={disabled}
    >
      <SelectTrigger
        size="sm"
        aria-label={label}
        className={cn('min-w-0 first-of-type:flex-1', className)}
        style={style}
      >
        <SelectValue />
      </SelectTrigger>
      <SelectContent align="center" className="max-h-64">
        {options.map((option) => (
          <SelectItem key={option.value} value={String(option.value)} disabled={option.disabled}>
            {option.label}
          </SelectItem>
        ))}
      </SelectContent>
    </Select>
  )
}

const chevrons = {
  left: ChevronLeftIcon,
  right: ChevronRightIcon,
  up: ChevronUpIcon,
  down: ChevronDownIcon,
}

interface CalendarChevronProps extends Omit<LucideProps, 'orientation'> {
  orientation?: keyof typeof chevrons | undefined
  disabled?: boolean | undefined
}

export function CalendarChevron({
  orientation = 'down',
  disabled,
  className,
  ...rest
}: CalendarChevronProps) {
  const Glyph = chevrons[orientation] ?? ChevronDownIcon
  return <Glyph aria-hidden {...rest} size={16} className={cn(disabled && 'opacity-40', className)} />
}

interface TimeInputProps {
  label: string
  value: number | string
  max: number
  /** Called with the text as typed; the caller parses it and enforces the maximum. */
  onChange: (text: string) => void
  disabled?: boolean
}

const padTimeValue = (value: number | string) => String(value).padStart(2, '0')

/** Number input for the hours or minutes of a time. */
export function TimeInput({ label, value, max, onChange, disabled }: TimeInputProps) {
  return (
    <label data-ui="ui.time-input">
      <span className="sr-only">{label}</span>
      <Input
        type="number"
        inputMode="numeric"
        aria-label={label}
        min={0}
        max={max}
        value={padTimeValue(value)}
        disabled={disabled}
        className="h-8 w-12 px-1 text-center font-mono text-sm [appearance:textfield] [&::-webkit-inner-spin-button]:appearance-none"
        onFocus={(event) => event.target.select()}
        onChange={(event) => onChange(event.target.value)}
      />
    </label>
  )
}
