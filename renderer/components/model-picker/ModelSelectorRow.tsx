import type { ComponentProps, ReactNode } from 'react'

import { cn, mergeUiProps } from '@renderer/components/kit'

import { SelectedBar } from './SelectorShell'

interface ModelSelectorRowProps extends Omit<ComponentProps<'div'>, 'onSelect'> {
  selected: boolean
  /** The row on which the keyboard or the pointer is. */
  focused?: boolean
  disabled?: boolean
  showSelectedIndicator?: boolean
  checkbox?: ReactNode
  leading?: ReactNode
  trailing?: ReactNode
  /**
   * Buttons of their own, for the pointer: a list box holds nothing but options. Give them `tabIndex={-1}`, and offer
   * what they do elsewhere, too.
   */
  actions?: ReactNode
  onSelect: () => void
  optionProps?: ComponentProps<'div'>
}

/** One choice of a picker, inside a `role="listbox"`. */
export function ModelSelectorRow({
  selected,
  focused = false,
  disabled = false,
  showSelectedIndicator = false,
  checkbox,
  leading,
  trailing,
  actions,
  onSelect,
  optionProps: { onClick, className: optionClassName, ...optionProps } = {},
  className,
  children,
  ...rest
}: ModelSelectorRowProps) {
  return (
    <div
      data-model-selector-row
      className={cn(
        'group/row relative flex h-9 items-center rounded-md text-sm',
        selected ? 'bg-accent' : focused && !disabled && 'bg-accent/60',
        disabled && 'opacity-50',
        className,
      )}
      {...mergeUiProps(rest, 'ui.model-selector-row')}
    >
      {showSelectedIndicator && selected && <SelectedBar />}
      <div
        role="option"
        aria-selected={selected}
        aria-disabled={disabled || undefined}
        tabIndex={-1}
        className={cn(
          'flex h-full min-w-0 flex-1 items-center gap-2 px-2 outline-none',
          disabled ? 'cursor-not-allowed' : 'cursor-pointer',
          optionClassName,
        )}
        {...optionProps}
        onClick={(event) => {
          onClick?.(event)
          if (!event.defaultPrevented && !disabled) onSelect()
        }}
      >
        {checkbox}
        {leading}
        <span className="min-w-0 flex-1 truncate">{children}</span>
        {trailing && <span className="flex max-w-[65%] shrink-0 items-center gap-1">{trailing}</span>}
      </div>
      {actions && (
        <div aria-hidden className="flex shrink-0 items-center pr-1">
          {actions}
        </div>
      )}
    </div>
  )
}
