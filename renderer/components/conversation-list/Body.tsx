import {
  type FocusEvent,
  type KeyboardEvent,
  memo,
  type ReactNode,
  type Ref,
  useEffect,
  useImperativeHandle,
  useMemo,
  useRef,
} from 'react'

import {
  type DragCapabilities,
  type DropPayload,
  type DropRules,
  getGroupedVirtualListRowIndex,
  GroupedSortableVirtualList,
  GroupedVirtualList,
} from '../grouped-list'
import { cn, EmptyState, isMac, leaveBackwards, type VirtualListHandle } from '../kit'
import {
  type RevealRequest,
  useResourceListActions,
  useResourceListControls,
  useResourceListInternals,
  useResourceListMeta,
  useResourceListView,
} from './context'
import type { BoundedGroup, VirtualFooter, VirtualGroup, VirtualHeader, VirtualItem } from './derive'
import { GroupHeader, GroupShowMore, SectionHeader } from './headers'
import { LevelContext } from './Item'
import { ErrorState, LoadingState } from './states'

const ROW_HEIGHT = 32
const HEADER_HEIGHT = 38
const HEADER = '[data-group-header]'

type RenderItem<Item> = (item: Item) => ReactNode

interface DragProps<Item> {
  dragCapabilities?: Partial<DragCapabilities>
  canDragGroup?: (group: BoundedGroup) => boolean
  canDragItem?: (item: Item) => boolean
  canDropGroup?: DropRules<BoundedGroup, VirtualItem<Item>>['canDropGroup']
  canDropItem?: DropRules<BoundedGroup, VirtualItem<Item>>['canDropItem']
  /** Every accepted drop; the page stores the new order. */
  onMove?: (payload: DropPayload<BoundedGroup, VirtualItem<Item>>) => void
}

interface RowsProps<Item> extends DragProps<Item> {
  /** Draws an `Item`. It must stay the same function, or all rows draw again with the page. */
  renderItem: RenderItem<Item>
  draggable?: boolean
  listRef?: Ref<VirtualListHandle>
  virtualClassName?: string
  ariaLabel?: string
}

export interface BodyProps<Item> extends RowsProps<Item> {
  emptyFallback?: ReactNode
  errorFallback?: ReactNode
}

/** The rows, or what stands in for them. */
export function Body<Item>({ emptyFallback, errorFallback, ...rows }: BodyProps<Item>) {
  const { status } = useResourceListControls()
  const { items, groups, sections } = useResourceListView()
  if (status === 'loading') return <LoadingState />
  if (status === 'error') return errorFallback ?? <ErrorState />
  const isEmpty = !items.length && !sections.length && !groups.some(({ group }) => group.label)
  if (isEmpty) return emptyFallback ?? <EmptyState compact preset="no-result" />
  return <VirtualRows {...rows} />
}

function VirtualRows<Item>({
  renderItem,
  draggable = false,
  listRef,
  virtualClassName,
  ariaLabel,
  canDragItem,
  onMove,
  ...drag
}: RowsProps<Item>) {
  const view = useResourceListView()
  const groups = view.virtualGroups as readonly VirtualGroup<Item>[]
  const { getItemId, ui } = useResourceListInternals()
  const { getGroupHeaderIcon } = useResourceListMeta()
  const handle = useRef<VirtualListHandle>(null)
  useImperativeHandle(listRef, () => handle.current!, [])
  useRevealRequestScroll(getItemId, groups, view.revealRequest, handle)
  const { query } = useResourceListControls()
  useEffect(() => {
    if (query.trim()) handle.current?.scrollToIndex(0)
  }, [query])
  const keys = useListboxKeys(groups, handle)
  const getItemKey = useMemo(() => {
    const names = nameRows(groups, getItemId)
    return (index: number) => names[index]!
  }, [groups, getItemId])

  const common = {
    ref: handle,
    groups,
    getItemKey,
    'aria-label': ariaLabel,
    // Not a list box: its headers and rows hold buttons.
    role: 'tree',
    // The room that is kept for the scroll bar is the margin; Macs keep none.
    className: cn('pb-2 pl-2.5 outline-none', isMac && 'pr-2.5', virtualClassName),
    estimateItemSize: () => ROW_HEIGHT,
    estimateGroupHeaderSize: () => HEADER_HEIGHT,
    renderItem: ({ item, group }: VirtualItem<Item>) => (
      <VirtualItemRow
        item={item}
        renderItem={renderItem as RenderItem<unknown>}
        isIconVisible={!group.label || Boolean(getGroupHeaderIcon?.(group))}
        level={group.label ? 2 : 1}
      />
    ),
    renderGroupHeader: (header: VirtualHeader) =>
      header.type === 'section' ? (
        <SectionHeader section={header.section} />
      ) : (
        <GroupHeader group={header.group} />
      ),
    renderGroupFooter: (footer: VirtualFooter) => <GroupShowMore footer={footer} />,
    ...keys,
  }
  if (!draggable) return <GroupedVirtualList {...common} />
  return (
    <GroupedSortableVirtualList
      {...common}
      {...drag}
      hasKeyboardDrag={false}
      getGroupId={({ id, __resourceListBoundaryId: boundary }) => (boundary ? `${boundary}/${id}` : id)}
      getItemId={({ item }) => getItemId(item)}
      canDragItem={canDragItem && (({ item }) => canDragItem(item))}
      onMoveStart={(start) => ui.setDraggingId(start.type === 'item' ? start.activeId : null)}
      onMoveEnd={() => ui.setDraggingId(null)}
      onMove={(payload) => onMove?.(payload)}
    />
  )
}

/** By what they show: a row that moves because of another keeps the focus, and a name that is being typed. */
const nameRows = <Item,>(
  groups: readonly VirtualGroup<Item>[],
  getItemId: (item: Item) => string,
): string[] =>
  groups.flatMap(({ header, items, footer }, index) => [
    ...(header ? [`header ${index}`] : []),
    ...items.map(({ item }) => getItemId(item)),
    ...(footer ? [`footer ${index}`] : []),
  ])

interface VirtualItemRowProps {
  item: unknown
  renderItem: RenderItem<unknown>
  isIconVisible: boolean
  level: number
}

/** Scrolling and changes beside it leave a row as it is. */
const VirtualItemRow = memo(function VirtualItemRow({
  item,
  renderItem,
  isIconVisible,
  level,
}: VirtualItemRowProps) {
  return (
    <div
      data-ui="chat.virtual-item-row"
      data-resource-list-item-row="true"
      data-resource-list-group-header-icon-visible={isIconVisible}
      className={cn(!isIconVisible && '[&_[data-resource-list-leading-slot]]:hidden')}
    >
      <LevelContext value={level}>{renderItem(item)}</LevelContext>
    </div>
  )
})

/** Brings the row that somebody asked for into the middle, once it is there. */
export function useRevealRequestScroll<Item>(
  getItemId: (item: Item) => string,
  groups: readonly VirtualGroup<Item>[],
  request: RevealRequest | undefined,
  list: { readonly current: VirtualListHandle | null },
): void {
  const handledKey = useRef<string>(undefined)
  useEffect(() => {
    if (!request) return
    const key = `${request.requestId}:${request.itemId}`
    if (key === handledKey.current) return
    const row = getGroupedVirtualListRowIndex(groups, request.itemId, ({ item }) => getItemId(item))
    if (row === undefined) return
    handledKey.current = key
    list.current?.scrollToIndex(row, { align: 'center' })
  }, [getItemId, groups, request, list])
}

/**
 * The list is one stop of the Tab key. The arrow keys, Home and End go from row to row, also to those that are not drawn
 * yet; on their way they stop at the headers of groups.
 */
function useListboxKeys<Item>(
  groups: readonly VirtualGroup<Item>[],
  list: { readonly current: VirtualListHandle | null },
) {
  const { ui, getItemId } = useResourceListInternals()
  const { focusItem } = useResourceListActions()
  useEffect(
    () =>
      ui.setScroller((itemId) => {
        const row = getGroupedVirtualListRowIndex(groups, itemId, ({ item }) => getItemId(item))
        if (row !== undefined) list.current?.scrollToIndex(row)
      }),
    [ui, groups, list, getItemId],
  )
  const idsOf = () => groups.flatMap(({ items }) => items.map(({ item }) => getItemId(item)))

  return {
    tabIndex: 0,
    onFocus(event: FocusEvent<HTMLElement>) {
      const box = event.currentTarget
      if (event.target === box && box.matches(':focus-visible')) {
        const { activeId, selectedId } = ui.getListboxSnapshot()
        const ids = idsOf()
        const target = [activeId, selectedId].find((id) => id !== null && ids.includes(id)) ?? ids[0]
        if (target != null) focusItem(target)
        else box.querySelector<HTMLElement>(HEADER)?.focus()
      }
    },
    onKeyDown(event: KeyboardEvent<HTMLElement>) {
      if (event.defaultPrevented || event.ctrlKey || event.metaKey || event.altKey) return
      leaveBackwards(event)
      const from = event.target as HTMLElement
      const rows = [...event.currentTarget.querySelectorAll<HTMLElement>(`[data-item-id], ${HEADER}`)]
      const at = rows.indexOf(from)
      if (at < 0 && from !== event.currentTarget) return
      const isOnHeader = from.matches(HEADER)
      const beside = {
        ArrowDown: rows[at + 1],
        ArrowUp: rows[at - 1],
        ArrowLeft: isOnHeader
          ? undefined
          : rows.slice(0, Math.max(at, 0)).findLast((row) => row.matches(HEADER)),
      }[event.key]
      if (beside) {
        event.preventDefault()
        if (beside.matches(HEADER)) beside.focus()
        else focusItem(beside.dataset['itemId']!)
        return
      }
      if (isOnHeader && event.key.startsWith('Arrow')) return
      const ids = idsOf()
      const index = ids.indexOf(from.dataset['itemId'] ?? '')
      const targets: Record<string, number> = {
        ArrowDown: Math.min(index + 1, ids.length - 1),
        ArrowUp: Math.max(index - 1, 0),
        Home: 0,
        End: ids.length - 1,
      }
      const target = targets[event.key]
      if (target === undefined) return
      event.preventDefault()
      focusItem(ids[target]!)
    },
  }
}
