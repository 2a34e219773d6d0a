import { CheckIcon, ChevronDownIcon } from 'lucide-react'
import { type KeyboardEvent, type ReactNode, useId, useState } from 'react'

import { cn } from '../classes'
import { rowLook } from '../looks'
import { Popover, PopoverContent, PopoverTrigger } from '../popover/Popover'
import { ScrollContainer, VirtualRows } from './lists'
import { selectTriggerClasses } from './Select'

interface SelectDropdownProps<T extends { id: string }> {
  items: readonly T[]
  selectedId: string | null
  onSelect: (id: string) => void
  placeholder?: string
  renderSelected: (item: T) => ReactNode
  renderItem: (item: T) => ReactNode
}

const ROW_HEIGHT = 28
const LIST_HEIGHT = 280
/** Above this number of records a virtual list is used, which renders only the visible rows. */
const VIRTUAL_FROM = 60

function revealRow(row: HTMLElement | null): void {
  row?.scrollIntoView({ block: 'nearest' })
}

/** A select field for records, whose rows and selected value the caller renders. */
export function SelectDropdown<T extends { id: string }>({
  items,
  selectedId,
  onSelect,
  placeholder,
  renderSelected,
  renderItem,
}: SelectDropdownProps<T>) {
  const [open, setOpen] = useState(false)
  // The highlighted row. Only the keyboard scrolls to it: the list must not move under the pointer.
  const [active, setActive] = useState({ index: -1, reveal: false })
  const listId = useId()
  const selected = items.find((item) => item.id === selectedId)
  const rowId = (index: number) => `${listId}-${index}`

  const walkTo = (index: number) => setActive({ index, reveal: true })

  const changeOpen = (next: boolean) => {
    if (next)
      walkTo(
        Math.max(
          0,
          items.findIndex((item) => item.id === selectedId),
        ),
      )
    setOpen(next)
  }

  const choose = (index: number) => {
    const item = items[index]
    if (!item) return
    changeOpen(false)
    onSelect(item.id)
  }

  const handleKey = (event: KeyboardEvent) => {
    const last = items.length - 1
    const moves: Record<string, () => void> = {
      ArrowDown: () => walkTo(Math.min(last, active.index + 1)),
      ArrowUp: () => walkTo(Math.max(0, active.index - 1)),
      Home: () => walkTo(0),
      End: () => walkTo(last),
      Enter: () => choose(active.index),
      ' ': () => choose(active.index),
    }
    const move = moves[event.key]
    if (!move) return
    event.preventDefault()
    move()
  }

  const renderRow = (item: T) => {
    const index = items.indexOf(item)
    return (
      <div
        key={item.id}
        ref={active.reveal && index === active.index ? revealRow : undefined}
        id={rowId(index)}
        role="option"
        aria-selected={item.id === selectedId}
        aria-posinset={index + 1}
        aria-setsize={items.length}
        data-highlighted={index === active.index || undefined}
        className={cn(
          rowLook,
          'h-7 pr-8',
          item.id === selectedId && 'bg-selected text-primary data-highlighted:bg-selected',
        )}
        onPointerMove={() => index !== active.index && setActive({ index, reveal: false })}
        onClick={() => choose(index)}
      >
        <div className="min-w-0 flex-1 truncate">{renderItem(item)}</div>
        {item.id === selectedId && <CheckIcon size={16} aria-hidden className="absolute right-2" />}
      </div>
    )
  }

  const list = {
    id: listId,
    role: 'listbox',
    'aria-label': placeholder,
    'aria-activedescendant': active.index >= 0 ? rowId(active.index) : undefined,
    tabIndex: 0,
    className: 'outline-none',
    maxHeight: LIST_HEIGHT,
    onKeyDown: handleKey,
  }

  return (
    <Popover open={open} onOpenChange={changeOpen}>
      <PopoverTrigger
        data-ui="ui.select-dropdown"
        aria-haspopup="listbox"
        className={selectTriggerClasses('default', 'default', 'w-full')}
        onKeyDown={(event) => {
          if (event.key !== 'ArrowDown' && event.key !== 'ArrowUp') return
          event.preventDefault()
          changeOpen(true)
        }}
      >
        <span className={cn('min-w-0 flex-1 truncate text-left', !selected && 'text-muted-foreground')}>
          {selected ? renderSelected(selected) : placeholder}
        </span>
        <ChevronDownIcon size={16} aria-hidden className="shrink-0 opacity-50" />
      </PopoverTrigger>
      <PopoverContent
        aria-label={placeholder}
        align="start"
        className="w-(--radix-popover-trigger-width) p-1"
      >
        {items.length > VIRTUAL_FROM ? (
          <VirtualRows
            {...list}
            items={items}
            itemHeight={ROW_HEIGHT}
            overscan={4}
            renderRow={renderRow}
            activeIndex={active.reveal ? active.index : -1}
          />
        ) : (
          <ScrollContainer {...list}>{items.map(renderRow)}</ScrollContainer>
        )}
      </PopoverContent>
    </Popover>
  )
}
