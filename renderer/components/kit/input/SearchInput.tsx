import { SearchIcon, XIcon } from 'lucide-react'
import type { ComponentProps, ReactNode } from 'react'
import { useTranslation } from 'react-i18next'

import { cn } from '../classes'
import {
  InputGroup,
  InputGroupAddon,
  InputGroupButton,
  InputGroupInput,
  type InputGroupProps,
} from './InputGroup'

interface SearchInputProps extends Omit<ComponentProps<'input'>, 'size'> {
  /** Called with each new text. Also adds a clear button. */
  onValueChange?: (text: string) => void
  /** Clears the field. Without `onValueChange`, the clear button needs both this and `clearLabel`. */
  onClear?: () => void
  clearLabel?: string
  size?: InputGroupProps['size']
  /** Leaves out border and background, for a search at the top of a list. */
  isPlain?: boolean
  /** Content at the right end of the field. */
  trailing?: ReactNode
}

export function SearchInput({
  value,
  disabled,
  placeholder,
  onChange,
  onKeyDown,
  onValueChange,
  onClear = onValueChange && (() => onValueChange('')),
  clearLabel,
  size,
  isPlain,
  trailing,
  className,
  ...rest
}: SearchInputProps) {
  const { t } = useTranslation()
  const clearName = clearLabel ?? (onValueChange && t('common.clear'))
  const hasValue = value !== undefined && value !== null && String(value) !== ''
  const canClear = onClear && clearName && hasValue
  return (
    <InputGroup
      size={size}
      data-disabled={disabled ? 'true' : undefined}
      className={cn(
        isPlain &&
          'border-transparent bg-transparent shadow-none not-focus-within:hover:bg-sidebar-accent/60',
      )}
    >
      <InputGroupAddon>
        <SearchIcon aria-hidden />
      </InputGroupAddon>
      <InputGroupInput
        aria-label={placeholder}
        {...rest}
        type="search"
        placeholder={placeholder}
        value={value}
        disabled={disabled}
        onChange={(event) => {
          onChange?.(event)
          onValueChange?.(event.target.value)
        }}
        onKeyDown={(event) => {
          onKeyDown?.(event)
          if (event.key !== 'Escape' || event.nativeEvent.isComposing || !hasValue || !onClear) return
          // Marks the Escape key as handled, so that it doesn't also close something or navigate back.
          event.preventDefault()
          onClear()
        }}
        className={cn('pl-2 [&::-webkit-search-cancel-button]:hidden', className)}
      />
      {(canClear || trailing) && (
        <InputGroupAddon align="inline-end">
          {canClear && (
            <InputGroupButton
              type="button"
              size="icon-xs"
              aria-label={clearName}
              disabled={disabled}
              onClick={({ currentTarget }) => {
                onClear()
                // The button disappears with the text, and the focus would be lost with it.
                currentTarget.closest('[data-slot=input-group]')?.querySelector('input')?.focus()
              }}
            >
              <XIcon size={14} aria-hidden />
            </InputGroupButton>
          )}
          {trailing}
        </InputGroupAddon>
      )}
    </InputGroup>
  )
}
