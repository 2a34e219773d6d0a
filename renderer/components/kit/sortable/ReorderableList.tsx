import type { ReactNode } from 'react'

import { loggerService } from '@renderer/services/LoggerService'

import { reorderVisibleSubset } from './reorderVisibleSubset'
import { type ItemRenderState, Sortable, type SortableDisplayOptions } from './Sortable'

const logger = loggerService.withContext('ReorderableList')

export interface ReorderableListProps<T> extends SortableDisplayOptions {
  items: T[]
  /** The filtered view that is shown. */
  visibleItems?: readonly T[]
  getId: (item: T) => string | number
  /** Name of an item for screen readers. */
  nameOf?: (item: T) => string
  renderItem: (item: T, index: number, state: ItemRenderState) => ReactNode
  /** Gets the whole list in its new order. */
  onReorder: (items: T[]) => void | Promise<void>
  onReorderError?: (error: unknown) => void
  onDragStateChange?: (isDragging: boolean) => void
  direction?: 'vertical' | 'horizontal'
}

/** A sortable list that may show only some of its items, for example while it is filtered. */
export function ReorderableList<T>({
  items,
  visibleItems = items,
  getId,
  renderItem,
  onReorder,
  onReorderError = (error) => logger.error('ReorderableList onReorder failed', error),
  onDragStateChange,
  direction = 'vertical',
  disabled = false,
  ...display
}: ReorderableListProps<T>) {
  const reorder = async (fromIndex: number, toIndex: number) => {
    const reordered = reorderVisibleSubset({ items, visibleItems, fromIndex, toIndex, getId })
    if (disabled || reordered === items) return
    try {
      await onReorder(reordered)
    } catch (error) {
      onReorderError(error)
    }
  }

  return (
    <Sortable
      {...display}
      items={visibleItems}
      itemKey={getId}
      disabled={disabled}
      horizontal={direction === 'horizontal'}
      renderItem={(item, state) => renderItem(item, visibleItems.indexOf(item), state)}
      onDragStart={() => !disabled && onDragStateChange?.(true)}
      onDragEnd={() => onDragStateChange?.(false)}
      onDragCancel={() => onDragStateChange?.(false)}
      onSortEnd={({ oldIndex, newIndex }) => reorder(oldIndex, newIndex)}
    />
  )
}
