import type { DragCancelEvent, DragEndEvent, DragStartEvent } from '@dnd-kit/core'
import { type ReactNode, useRef } from 'react'

import { Sortable, type SortableProps } from '@renderer/components/kit'

/** Long enough to swallow the click that ends a drag. */
const DRAG_CLICK_SUPPRESS_MS = 200

type GuardClick = <Args extends unknown[]>(
  key: string,
  handler: (...args: Args) => void,
) => (...args: Args) => void

interface SidebarSortableListProps<T> {
  items: readonly T[]
  itemKey: (item: T) => string
  /** Absent: the order is fixed. */
  onReorder?: SortableProps<T>['onSortEnd']
  layout?: SortableProps<T>['layout']
  className?: string
  /** `guardClick` keeps the end of a drag from opening what was dragged. */
  children: (item: T, guardClick: GuardClick) => ReactNode
}

/** Entries that are put in order by dragging, and opened by a click. */
export function SidebarSortableList<T>({
  items,
  itemKey,
  onReorder,
  layout,
  className,
  children,
}: SidebarSortableListProps<T>) {
  const dragged = useRef({ key: '', until: 0 })
  const note = ({ active }: DragStartEvent | DragEndEvent | DragCancelEvent) => {
    dragged.current = { key: String(active.id), until: Date.now() + DRAG_CLICK_SUPPRESS_MS }
  }
  const guardClick: GuardClick =
    (key, handler) =>
    (...args) => {
      const { key: last, until } = dragged.current
      if (key !== last || Date.now() >= until) handler(...args)
    }

  if (!onReorder) {
    return (
      <div data-ui="ui.sidebar-sortable-list" className={className}>
        {items.map((item) => (
          <div key={itemKey(item)}>{children(item, guardClick)}</div>
        ))}
      </div>
    )
  }
  return (
    <Sortable
      items={items}
      itemKey={itemKey}
      // The buttons inside take the keyboard; Alt and an arrow key move them.
      isPointerOnly
      layout={layout}
      className={className}
      onSortEnd={onReorder}
      onDragStart={note}
      onDragEnd={note}
      onDragCancel={note}
      renderItem={(item) => children(item, guardClick)}
    />
  )
}
