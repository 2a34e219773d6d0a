import { SearchIcon, XIcon } from 'lucide-react'
import type { ComponentProps } from 'react'

import { cn } from '../classes'
import {
  InputGroup,
  InputGroupAddon,
  InputGroupButton,
  InputGroupInput,
  type InputGroupProps,
} from './InputGroup'

interface SearchInputProps extends Omit<ComponentProps<'input'>, 'size'> {
  /** Empties the field; the clear button shows with this and `clearLabel` only. */
  onClear?: () => void
  clearLabel?: string
  size?: InputGroupProps['size']
  /** At the top of a list, where nothing has a box. */
  isPlain?: boolean
}

export function SearchInput({
  value,
  disabled,
  onClear,
  clearLabel,
  size,
  isPlain,
  className,
  ...rest
}: SearchInputProps) {
  const hasValue = value !== undefined && value !== null && String(value) !== ''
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
        {...rest}
        type="search"
        value={value}
        disabled={disabled}
        className={cn('pl-2 [&::-webkit-search-cancel-button]:hidden', className)}
      />
      {onClear && clearLabel && hasValue && (
        <InputGroupAddon align="inline-end">
          <InputGroupButton
            type="button"
            size="icon-xs"
            aria-label={clearLabel}
            disabled={disabled}
            onClick={onClear}
          >
            <XIcon size={14} aria-hidden />
          </InputGroupButton>
        </InputGroupAddon>
      )}
    </InputGroup>
  )
}
