import { Command as CommandPrimitive } from 'cmdk'
import { CheckIcon, ChevronDownIcon } from 'lucide-react'
import {
  type ComponentProps,
  type CSSProperties,
  type KeyboardEvent,
  type ReactNode,
  useId,
  useRef,
  useState,
} from 'react'
import { useTranslation } from 'react-i18next'

import { labelled } from '@renderer/i18n/formats'

import { cn } from '../classes'
import {
  Command,
  CommandEmpty,
  CommandGroup,
  CommandInput,
  CommandItem,
  CommandList,
} from '../command/Command'
import { choiceLook } from '../looks'
import { Popover, PopoverContent, PopoverTrigger } from '../popover/Popover'
import { UiDataSlot } from '../uiProps'
import { Chip } from './Chip'
import { type ComboboxOption, searchOptions } from './options'
import { SearchField } from './SearchField'
import { NoResults } from '../text/NoResults'

const sizes = {
  sm: 'min-h-8 px-2.5 text-xs',
  default: 'min-h-9 px-3',
  lg: 'min-h-10 px-3.5',
}

interface SharedProps<Option extends ComboboxOption> extends Pick<
  ComponentProps<'button'>,
  'id' | 'aria-label' | 'aria-labelledby' | 'aria-describedby' | 'aria-invalid'
> {
  options: readonly Option[]
  searchable?: boolean
  /** Position of the search field: at the top of the list, or in the closed field itself (single values only). */
  searchPlacement?: 'content' | 'trigger'
  placeholder?: string
  searchPlaceholder?: string
  emptyText?: string
  filterOption?: (option: Option, search: string) => boolean
  renderOption?: (option: Option) => ReactNode
  size?: keyof typeof sizes
  width?: number | string
  disabled?: boolean
  error?: boolean
  popoverAlign?: 'start' | 'center' | 'end'
  popoverClassName?: string
  className?: string
  style?: CSSProperties
  open?: boolean
  onOpenChange?: (open: boolean) => void
}

interface OneValueProps<Option> {
  multiple?: false
  value?: string
  onChange?: (value: string) => void
  /** Replaces the content of the closed field. */
  renderValue?: (value: string | undefined, options: readonly Option[]) => ReactNode
}

interface ManyValuesProps<Option> {
  multiple: true
  value?: readonly string[]
  onChange?: (value: string[]) => void
  renderValue?: (value: readonly string[], options: readonly Option[]) => ReactNode
}

export type ComboboxProps<Option extends ComboboxOption = ComboboxOption> = SharedProps<Option> &
  (OneValueProps<Option> | ManyValuesProps<Option>)

/** A select field for one or several values, with a searchable list. */
export function Combobox<Option extends ComboboxOption = ComboboxOption>(props: ComboboxProps<Option>) {
  const {
    options,
    searchable = true,
    searchPlacement = 'content',
    placeholder,
    searchPlaceholder,
    emptyText,
    filterOption,
    renderOption,
    size = 'default',
    width,
    disabled = false,
    popoverAlign = 'start',
    popoverClassName,
    className,
    style,
  } = props
  const { t } = useTranslation()
  const listId = useId()
  const field = useRef<HTMLInputElement>(null)
  const list = useRef<HTMLDivElement>(null)
  const [ownOpen, setOwnOpen] = useState(false)
  const [search, setSearch] = useState('')
  const [highlighted, setHighlighted] = useState('')

  const open = !disabled && (props.open ?? ownOpen)
  const isSearchedInField = searchable && searchPlacement === 'trigger' && !props.multiple
  const name = props['aria-label'] ?? placeholder ?? t('common.select')
  const hasError = props.error || props['aria-invalid'] === true || props['aria-invalid'] === 'true'
  const chosen = new Set(props.multiple ? props.value : [props.value])
  const chosenOptions = options.filter((option) => chosen.has(option.value))
  const visible = searchOptions(options, search, filterOption)

  const changeOpen = (next: boolean) => {
    if (disabled || next === open) return
    // The search resets on opening, not on closing: screen readers would announce the rows that change meanwhile.
    if (next) {
      setSearch('')
      setHighlighted(chosenOptions[0]?.value ?? options.find((option) => !option.disabled)?.value ?? '')
    }
    setOwnOpen(next)
    props.onOpenChange?.(next)
  }

  const changeSearch = (text: string) => {
    // A list above the field keeps its height while it is filtered: if it shrank, it would move its search field or
    // flip below.
    const above = list.current?.closest('[data-side=top]') && list.current
    if (above && !search) above.style.minHeight = `${above.offsetHeight}px`
    setSearch(text)
    const first = searchOptions(options, text, filterOption).find((option) => !option.disabled)
    setHighlighted(first?.value ?? '')
  }

  const choose = (value: string) => {
    if (!props.multiple) {
      changeOpen(false)
      if (value !== props.value) props.onChange?.(value)
      return
    }
    const before = props.value ?? []
    props.onChange?.(chosen.has(value) ? before.filter((other) => other !== value) : [...before, value])
  }

  const trigger = {
    id: props.id,
    'aria-label': props['aria-label'],
    'aria-labelledby': props['aria-labelledby'],
    'aria-describedby': props['aria-describedby'],
    'aria-invalid': hasError,
    'aria-expanded': open,
    'aria-controls': open ? listId : undefined,
    role: 'combobox',
    style: { width, ...style },
    className: cn(
      choiceLook,
      'flex w-full min-w-0 items-center gap-2 py-1 text-left',
      sizes[size],
      className,
      hasError && 'border-destructive',
    ),
  }

  const hint = <span className="min-w-0 flex-1 truncate text-muted-foreground">{placeholder}</span>
  const chevron = <ChevronDownIcon size={16} aria-hidden className="ml-auto shrink-0 opacity-50" />

  const renderContent = () => {
    if (props.multiple) {
      if (props.renderValue) return props.renderValue(props.value ?? [], options)
      if (chosenOptions.length === 0) return hint
      return (
        <span data-ui="ui.render-trigger-content" className="flex min-w-0 flex-1 flex-wrap gap-1">
          {chosenOptions.map((option) => (
            <Chip
              key={option.value}
              label={option.label}
              removeLabel={labelled(t('common.clear'), option.label)}
              disabled={disabled}
              onRemove={() => choose(option.value)}
            />
          ))}
        </span>
      )
    }
    if (props.renderValue) return props.renderValue(props.value, options)
    const option = chosenOptions[0]
    if (!option) return hint
    return (
      <span data-ui="ui.render-trigger-content" className="flex min-w-0 flex-1 items-center gap-2">
        {option.icon}
        <span title={option.label} className="truncate">
          {option.label}
        </span>
      </span>
    )
  }

  const openByKey = (event: KeyboardEvent) => {
    if (disabled || event.target !== event.currentTarget) return
    if (event.key !== 'Enter' && event.key !== ' ' && event.key !== 'ArrowDown') return
    event.preventDefault()
    changeOpen(true)
  }

  const renderTrigger = () => {
    if (isSearchedInField) {
      return (
        <SearchField
          {...trigger}
          ref={field}
          open={open}
          search={search}
          chosenLabel={chosenOptions[0]?.label}
          placeholder={placeholder}
          disabled={disabled}
          onOpenChange={changeOpen}
          onSearch={changeSearch}
          onPick={() => {
            const option = visible.find(({ value }) => value === highlighted)
            if (!option || option.disabled) return false
            choose(option.value)
            return true
          }}
        />
      )
    }
    if (props.multiple) {
      return (
        <PopoverTrigger asChild>
          <UiDataSlot>
            <div
              {...trigger}
              data-ui="ui.render-multi-trigger.combobox"
              tabIndex={disabled ? -1 : 0}
              aria-haspopup="listbox"
              aria-disabled={disabled}
              onKeyDown={openByKey}
            >
              {renderContent()}
              {chevron}
            </div>
          </UiDataSlot>
        </PopoverTrigger>
      )
    }
    return (
      <PopoverTrigger {...trigger} aria-haspopup="listbox" disabled={disabled} onKeyDown={openByKey}>
        {renderContent()}
        {chevron}
      </PopoverTrigger>
    )
  }

  return (
    <Popover open={open} onOpenChange={changeOpen}>
      <Command
        shouldFilter={false}
        value={highlighted}
        onValueChange={setHighlighted}
        className="contents"
        label={name}
      >
        {renderTrigger()}
        <PopoverContent
          id={listId}
          aria-label={name}
          align={popoverAlign}
          className={cn(
            'flex w-auto max-w-(--radix-popover-content-available-width) min-w-(--radix-popover-trigger-width) flex-col p-0',
            popoverClassName,
          )}
          onOpenAutoFocus={(event) => isSearchedInField && event.preventDefault()}
          onInteractOutside={(event) => {
            if (field.current?.contains(event.target as Node)) event.preventDefault()
          }}
        >
          {!isSearchedInField &&
            (searchable ? (
              <CommandInput
                value={search}
                onValueChange={changeSearch}
                placeholder={searchPlaceholder ?? t('common.search')}
              />
            ) : (
              <KeyboardHolder onPick={() => choose(highlighted)} />
            ))}
          <CommandList ref={list} label={name}>
            <CommandEmpty>
              <NoResults text={emptyText} />
            </CommandEmpty>
            <CommandGroup>
              {visible.map((option) => (
                <CommandItem
                  key={option.value}
                  value={option.value}
                  disabled={option.disabled}
                  data-chosen={chosen.has(option.value) || undefined}
                  className="data-chosen:bg-selected data-chosen:text-primary"
                  onSelect={() => choose(option.value)}
                >
                  {renderOption ? (
                    renderOption(option)
                  ) : (
                    <OptionContent option={option} isChosen={chosen.has(option.value)} />
                  )}
                </CommandItem>
              ))}
            </CommandGroup>
          </CommandList>
        </PopoverContent>
      </Command>
    </Popover>
  )
}

/** Hidden input that holds the focus of a list without a search, for arrow keys and screen readers. */
function KeyboardHolder({ onPick }: { onPick: () => void }) {
  return (
    <CommandPrimitive.Input
      readOnly
      value=""
      className="sr-only"
      onKeyDown={(event) => {
        if (event.key !== ' ') return
        event.preventDefault()
        onPick()
      }}
    />
  )
}

function OptionContent({ option, isChosen }: { option: ComboboxOption; isChosen: boolean }) {
  return (
    <>
      {option.icon && (
        <span data-ui="ui.render-option-content" className="shrink-0">
          {option.icon}
        </span>
      )}
      <span data-ui="ui.render-option-content" className="flex min-w-0 flex-1 flex-col">
        <span className="truncate">{option.label}</span>
        {option.description && (
          <span className="truncate text-xs text-muted-foreground">{option.description}</span>
        )}
      </span>
      {isChosen && <CheckIcon size={16} aria-hidden className="text-primary" />}
    </>
  )
}
