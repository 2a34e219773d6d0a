import { type ComponentProps, type ReactNode, useState } from 'react'

import { cn } from '../classes'
import { chooseByArrows } from '../listKeys'
import { mergeUiProps } from '../uiProps'

interface SegmentedControlOption<Value extends string = string> {
  value: Value
  label: ReactNode
  disabled?: boolean
}

interface SegmentedControlProps<Value extends string = string> extends Omit<
  ComponentProps<'div'>,
  'defaultValue'
> {
  options: readonly SegmentedControlOption<Value>[]
  value?: Value | null
  defaultValue?: Value
  onValueChange?: (value: Value) => void
  disabled?: boolean
  size?: 'default' | 'sm'
}

const segmentSizes = { default: 'h-8 px-3 text-sm', sm: 'h-7 px-2.5 text-xs' }

/** A row of segments of which one is selected, like radio buttons. */
export function SegmentedControl<Value extends string = string>({
  options,
  value,
  defaultValue,
  onValueChange,
  disabled = false,
  size = 'default',
  className,
  ...rest
}: SegmentedControlProps<Value>) {
  const [ownChoice, setOwnChoice] = useState(defaultValue ?? options[0]?.value)
  const chosen = value ?? ownChoice
  const usable = options.filter((option) => !option.disabled)
  const tabStop = usable.find((option) => option.value === chosen) ?? usable[0]

  const choose = (option: SegmentedControlOption<Value>) => {
    if (disabled || option.disabled || option.value === chosen) return
    setOwnChoice(option.value)
    onValueChange?.(option.value)
  }

  return (
    <div
      data-slot="segmented-control"
      role="radiogroup"
      data-size={size}
      aria-disabled={disabled}
      className={cn(
        'inline-flex w-fit max-w-full shrink-0 flex-wrap items-center rounded-[10px] bg-secondary p-0.5',
        disabled && 'pointer-events-none opacity-50',
        className,
      )}
      onKeyDown={(event) => chooseByArrows(event, '[role=radio]')}
      {...mergeUiProps(rest, 'ui.segmented-control part:segmented-control')}
    >
      {options.map((option) => (
        <button
          key={option.value}
          type="button"
          role="radio"
          aria-checked={option.value === chosen}
          tabIndex={option === tabStop ? 0 : -1}
          disabled={disabled || option.disabled}
          data-ui="ui.segmented-control.radio"
          className={cn(
            'inline-flex items-center justify-center gap-1.5 rounded-lg font-medium whitespace-nowrap text-muted-foreground transition-colors',
            'hover:text-foreground not-in-aria-disabled:disabled:opacity-50',
            'aria-checked:bg-segment aria-checked:text-foreground aria-checked:shadow-md',
            '[&_svg[width="24"]:not([class*="size-"])]:size-4',
            segmentSizes[size],
          )}
          onClick={() => choose(option)}
        >
          {option.label}
        </button>
      ))}
    </div>
  )
}
