import { foldText } from '@shared/utils/foldText'
import { type ComponentProps, type KeyboardEvent, type ReactNode, useId, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'

import {
  Checkbox,
  DynamicVirtualList,
  EmojiIcon,
  type VirtualListHandle,
  NoResults,
} from '@renderer/components/kit'
import {
  ModelSelectorRow,
  type SelectorBottomAction,
  SelectorPanel,
  SelectorShell,
} from '@renderer/components/model-picker'

import { ResourceGroupChip } from './ResourceGroupChip'
import { extractValueIds, type PickerValue, rowAfterKey } from './selection'

export interface ResourceOption {
  id: string
  name: string
  emoji?: string
  /** In place of an emoji. */
  icon?: ReactNode
  groupName?: string
  disabled?: boolean
}

interface ResourceSelectorProps extends Pick<
  ComponentProps<typeof SelectorShell>,
  'trigger' | 'side' | 'align' | 'mountStrategy'
> {
  bottomActions?: readonly SelectorBottomAction[]
  /** Names the list. */
  label: string
  options: readonly ResourceOption[]
  value: PickerValue
  onSelect: (id: string) => void
  multiple?: boolean
  isLoading?: boolean
  fallbackIcon?: ReactNode
  /** Buttons of a row, for the pointer alone. */
  renderActions?: (option: ResourceOption, close: () => void) => ReactNode
  onOpenChange?: (isOpen: boolean) => void
}

const ROW_HEIGHT = 36

const matchesSearch = (name: string, search: string) => foldText(name).includes(foldText(search.trim()))

/** Chooses assistants, agents and the like from a list that can be searched. */
export function ResourceSelector({
  label,
  options,
  value,
  onSelect,
  multiple = false,
  isLoading = false,
  fallbackIcon,
  renderActions,
  onOpenChange,
  bottomActions = [],
  ...frame
}: ResourceSelectorProps) {
  const { t } = useTranslation()
  const listId = useId()
  const list = useRef<VirtualListHandle>(null)
  const [isOpen, setIsOpen] = useState(false)
  const [search, setSearch] = useState('')
  const [activeId, setActiveId] = useState<string>()

  const selected = new Set(extractValueIds(value))
  const shown = search ? options.filter(({ name }) => matchesSearch(name, search)) : options
  const active = shown.findIndex(({ id }) => id === activeId)
  const optionId = ({ id }: ResourceOption) => `${listId}-opt-${id}`

  const changeOpen = (next: boolean) => {
    if (next) {
      setSearch('')
      setActiveId([...selected][0])
    }
    setIsOpen(next)
    onOpenChange?.(next)
  }
  const choose = ({ id }: ResourceOption) => {
    if (!multiple) changeOpen(false)
    onSelect(id)
  }
  const onKeyDown = (event: KeyboardEvent) => {
    // While an input method is at work, the keys are its own.
    if (event.nativeEvent.isComposing || event.keyCode === 229) return
    if (event.key === 'Enter') {
      const option = shown[active]
      if (!option || option.disabled || (event.target as Element).closest('button')) return
      event.preventDefault()
      return choose(option)
    }
    const next = rowAfterKey(event.key, active, shown.length)
    if (next === undefined) return
    event.preventDefault()
    setActiveId(shown[next]!.id)
    list.current?.scrollToIndex(next)
  }

  return (
    <SelectorShell {...frame} open={isOpen} onOpenChange={changeOpen} label={label} onKeyDown={onKeyDown}>
      <SelectorPanel
        search={{
          value: search,
          onChange: (text) => {
            setSearch(text)
            setActiveId(options.find(({ name }) => matchesSearch(name, text))?.id)
          },
          placeholder: t('common.search'),
          inputProps: {
            role: 'combobox',
            'aria-expanded': true,
            'aria-controls': listId,
            'aria-activedescendant': active < 0 ? undefined : optionId(shown[active]!),
          },
        }}
        bottomActions={bottomActions.map((action) => ({
          ...action,
          onClick() {
            changeOpen(false)
            action.onClick()
          },
        }))}
        listHeight={Math.max(options.length, 1) * ROW_HEIGHT}
      >
        {shown.length > 0 ? (
          <DynamicVirtualList
            ref={list}
            id={listId}
            role="listbox"
            aria-label={label}
            aria-multiselectable={multiple || undefined}
            list={shown}
            getItemKey={(index) => shown[index]!.id}
            estimateSize={() => ROW_HEIGHT}
          >
            {(option, index) => (
              <ModelSelectorRow
                data-ui="resource-catalog.render-option-row"
                data-option-row={option.id}
                data-active={index === active || undefined}
                selected={selected.has(option.id)}
                focused={index === active}
                disabled={option.disabled}
                showSelectedIndicator={!multiple}
                checkbox={
                  multiple && (
                    <Checkbox
                      aria-hidden
                      tabIndex={-1}
                      size="sm"
                      checked={selected.has(option.id)}
                      className="pointer-events-none"
                    />
                  )
                }
                leading={
                  option.icon ??
                  (option.emoji ? (
                    <EmojiIcon emoji={option.emoji} size={22} fontSize={13} className="mr-0" />
                  ) : (
                    fallbackIcon
                  ))
                }
                trailing={option.groupName && <ResourceGroupChip name={option.groupName} />}
                actions={renderActions?.(option, () => changeOpen(false))}
                optionProps={{
                  id: optionId(option),
                  onPointerMove: () => option.disabled || setActiveId(option.id),
                }}
                onSelect={() => choose(option)}
              >
                {option.name}
              </ModelSelectorRow>
            )}
          </DynamicVirtualList>
        ) : (
          !isLoading && (
            <p className="m-auto px-2 text-center text-sm text-muted-foreground">
              <NoResults />
            </p>
          )
        )}
      </SelectorPanel>
    </SelectorShell>
  )
}
