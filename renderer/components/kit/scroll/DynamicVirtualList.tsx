import { defaultRangeExtractor, useVirtualizer, type VirtualItem } from '@tanstack/react-virtual'
import {
  type ComponentProps,
  type Key,
  type ReactNode,
  type Ref,
  type RefObject,
  type UIEvent,
  useCallback,
  useImperativeHandle,
  useRef,
  useState,
} from 'react'

import { attachRef } from '../attachRef'
import { cn } from '../classes'
import { mergeUiProps } from '../uiProps'
import { Scrollbar } from './Scrollbar'

export interface VirtualListHandle {
  scrollToIndex: (
    index: number,
    options?: { align?: 'start' | 'center' | 'end' | 'auto'; offset?: number; behavior?: 'auto' | 'smooth' },
  ) => void
  scrollToOffset: (pixels: number) => void
  /** Focuses a row, after scrolling to it if needed. */
  focusRow: (index: number) => void
  /** Index of the row at a scroll offset in pixels. */
  findItemIndex: (offset: number) => number
  getItemOffset: (index: number) => number
  getItemSize: (index: number) => number
  readonly scrollElement: HTMLElement | null
}

export interface DynamicVirtualListProps<T> extends Omit<
  ComponentProps<'div'>,
  'children' | 'ref' | 'onScroll'
> {
  list: readonly T[]
  children: (item: T, index: number) => ReactNode
  /** Estimated height of a row in pixels; rows are measured once they are rendered. */
  estimateSize: (index: number) => number
  /** The estimates are exact, so rows aren't measured: that would cost a list frames while it is filtered by typing. */
  hasExactSizes?: boolean
  /** The height of the box; without it the box fills its parent. */
  size?: number | string
  overscan?: number
  getItemKey?: (index: number) => Key
  /** Rows that stay at the top while their group scrolls by. */
  isSticky?: (index: number) => boolean
  /** Index of a row that stays mounted wherever the list is scrolled, such as one that is being edited; -1 for none. */
  keptIndex?: number
  scrollPaddingStart?: number
  /** Content above the rows, which scrolls with them. */
  header?: ReactNode
  scrollerRef?: Ref<HTMLDivElement>
  onScroll?: (event: UIEvent<HTMLDivElement>) => void
  ref?: Ref<VirtualListHandle>
}

/** CSS containment: changes inside cause a layout of this element only, and not of the whole page. */
const exactSize = '[contain:size_layout]'

function lastStickyUpTo(index: number, isSticky: (index: number) => boolean): number {
  while (index >= 0 && !isSticky(index)) index -= 1
  return index
}

/** A virtual list for rows of any height: only the visible ones are mounted. */
export function DynamicVirtualList<T>({
  list,
  children,
  estimateSize,
  hasExactSizes = false,
  size,
  overscan = 5,
  getItemKey,
  isSticky,
  keptIndex = -1,
  scrollPaddingStart = 0,
  header,
  scrollerRef,
  onScroll,
  ref,
  className,
  style,
  ...rest
}: DynamicVirtualListProps<T>) {
  const scroller = useRef<HTMLDivElement>(null)
  const [headerHeight, headerRef] = useHeight()
  const attachScroller = useCallback(
    (element: HTMLDivElement) => {
      scroller.current = element
      return attachRef(scrollerRef, element)
    },
    [scrollerRef],
  )

  // oxlint-disable-next-line react/incompatible-library -- its functions are used here only, never memoised
  const rows = useVirtualizer<HTMLDivElement, HTMLDivElement>({
    count: list.length,
    getScrollElement: () => scroller.current,
    estimateSize,
    overscan,
    scrollMargin: headerHeight,
    scrollPaddingStart,
    ...(getItemKey && { getItemKey: getItemKey as (index: number) => string }),
    ...((isSticky || keptIndex >= 0) && {
      rangeExtractor: (range) => {
        const sticky = isSticky ? lastStickyUpTo(range.startIndex, isSticky) : -1
        const drawn = new Set([sticky, keptIndex, ...defaultRangeExtractor(range)])
        return [...drawn].filter((index) => index >= 0 && index < range.count).toSorted((a, b) => a - b)
      },
    }),
  })
  useImperativeHandle(ref, () => handleOf(rows, scroller), [rows])

  const items = rows.getVirtualItems()
  // The range may still be that of the list before it got shorter.
  const firstRow = Math.min(rows.range?.startIndex ?? 0, list.length - 1)
  const stuck = isSticky ? lastStickyUpTo(firstRow, isSticky) : -1
  const placeOf = (item: VirtualItem) =>
    item.index === stuck
      ? ({ position: 'sticky', top: 0 } as const)
      : ({ position: 'absolute', top: 0, transform: `translateY(${item.start - headerHeight}px)` } as const)

  return (
    <Scrollbar
      className={cn(
        'min-h-0 [overflow-anchor:none]',
        size === undefined && 'h-full',
        hasExactSizes && exactSize,
        className,
      )}
      {...mergeUiProps(rest, 'ui.dynamic-virtual-list')}
      ref={attachScroller}
      style={{ height: size, ...style }}
      onScrollCapture={(event) => {
        if (event.target === event.currentTarget) onScroll?.(event)
      }}
    >
      {header && <div ref={headerRef}>{header}</div>}
      <div className="relative w-full" style={{ height: rows.getTotalSize() }}>
        {items.map((item) => (
          <div
            key={item.key}
            ref={hasExactSizes ? undefined : rows.measureElement}
            data-index={item.index}
            className={cn('left-0 w-full', isSticky?.(item.index) && 'z-1', hasExactSizes && exactSize)}
            style={hasExactSizes ? { ...placeOf(item), height: item.size } : placeOf(item)}
          >
            {children(list[item.index]!, item.index)}
          </div>
        ))}
      </div>
    </Scrollbar>
  )
}

function useHeight(): [height: number, ref: (element: HTMLDivElement) => () => void] {
  const [height, setHeight] = useState(0)
  const ref = useCallback((element: HTMLDivElement) => {
    const observer = new ResizeObserver(() => setHeight(element.offsetHeight))
    observer.observe(element)
    return () => {
      observer.disconnect()
      setHeight(0)
    }
  }, [])
  return [height, ref]
}

function handleOf(
  rows: ReturnType<typeof useVirtualizer<HTMLDivElement, HTMLDivElement>>,
  scroller: RefObject<HTMLDivElement | null>,
): VirtualListHandle {
  return {
    scrollToIndex: (index, { align = 'auto', offset = 0, behavior } = {}) => {
      const target = offset === 0 ? undefined : rows.getOffsetForIndex(index, align)
      if (target) rows.scrollToOffset(target[0] + offset, { behavior })
      else rows.scrollToIndex(index, { align, behavior })
    },
    scrollToOffset: (pixels) => rows.scrollToOffset(pixels),
    focusRow: (index) => {
      rows.scrollToIndex(index, { align: 'auto' })
      const focus = () =>
        scroller.current?.querySelector<HTMLElement>(`[data-index="${index}"] [tabindex]`)?.focus()
      // After scrolling the row may take two frames to be rendered.
      requestAnimationFrame(() => requestAnimationFrame(focus))
    },
    findItemIndex: (offset) => rows.getVirtualItemForOffset(offset)?.index ?? -1,
    getItemOffset: (index) => rows.getOffsetForIndex(index, 'start')?.[0] ?? 0,
    getItemSize: (index) => rows.measurementsCache[index]?.size ?? 0,
    get scrollElement() {
      return scroller.current
    },
  }
}
