import { useVirtualizer } from '@tanstack/react-virtual'
import { type ComponentProps, type ReactNode, useLayoutEffect, useRef } from 'react'

import { cn } from '../classes'
import { mergeUiProps } from '../uiProps'
import { useModalPopoverWheel } from './wheel'

const scrollLook = 'thin-scrollbar overflow-x-hidden overflow-y-auto'

interface ScrollContainerProps extends Omit<ComponentProps<'div'>, 'ref'> {
  maxHeight?: number
}

/** A scroll container for popovers, also for those above a dialog. */
export function ScrollContainer({ maxHeight, className, style, ...rest }: ScrollContainerProps) {
  const box = useRef<HTMLDivElement>(null)
  useModalPopoverWheel(box)
  return (
    <div
      className={cn(scrollLook, className)}
      {...mergeUiProps(rest, 'ui.scroll')}
      ref={box}
      style={{ maxHeight, ...style }}
    />
  )
}

interface VirtualRowsProps<T extends { id: string }> extends Omit<ComponentProps<'div'>, 'ref' | 'children'> {
  items: readonly T[]
  itemHeight: number
  maxHeight: number
  overscan: number
  renderRow: (item: T) => ReactNode
  /** Index of the row to scroll to, for lists with keyboard navigation. */
  activeIndex?: number
}

/** Like `ScrollContainer`, as a virtual list for many rows of equal height: only the visible ones are mounted. */
export function VirtualRows<T extends { id: string }>({
  items,
  itemHeight,
  maxHeight,
  overscan,
  renderRow,
  activeIndex = -1,
  className,
  style,
  ...rest
}: VirtualRowsProps<T>) {
  const box = useRef<HTMLDivElement>(null)
  useModalPopoverWheel(box)
  // oxlint-disable-next-line react/incompatible-library -- its functions are used here only, never memoised
  const rows = useVirtualizer({
    count: items.length,
    getScrollElement: () => box.current,
    estimateSize: () => itemHeight,
    getItemKey: (index) => items[index]!.id,
    overscan,
  })
  useLayoutEffect(() => {
    if (activeIndex >= 0) rows.scrollToIndex(activeIndex)
  }, [rows, activeIndex])

  return (
    <div
      className={cn(scrollLook, className)}
      {...mergeUiProps(rest, 'ui.virtual-rows')}
      ref={box}
      style={{ maxHeight, ...style }}
    >
      <div className="relative w-full" style={{ height: rows.getTotalSize() }}>
        {rows.getVirtualItems().map(({ index, key, size, start }) => (
          <div
            key={key}
            className="absolute top-0 left-0 w-full"
            style={{ height: size, transform: `translateY(${start}px)` }}
          >
            {renderRow(items[index]!)}
          </div>
        ))}
      </div>
    </div>
  )
}
