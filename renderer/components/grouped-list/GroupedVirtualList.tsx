import { type ReactNode, useCallback, useMemo } from 'react'

import { DynamicVirtualList, type DynamicVirtualListProps, namePlaces } from '../kit'
import { buildGroupedVirtualRows, type GroupedRow, type GroupEntry } from './rows'

type OfItem<Group, Item, Answer> = (
  item: Item,
  itemIndex: number,
  group: Group,
  groupIndex: number,
  itemIndexInGroup: number,
) => Answer

export interface GroupedVirtualListProps<Group, Item, Header = ReactNode, Footer = ReactNode> extends Omit<
  DynamicVirtualListProps<GroupedRow<Group, Item, Header, Footer>>,
  'list' | 'children' | 'estimateSize'
> {
  groups: readonly GroupEntry<Group, Item, Header, Footer>[]
  renderItem: OfItem<Group, Item, ReactNode>
  estimateItemSize: OfItem<Group, Item, number>
  /** Without it no group has a header. */
  renderGroupHeader?: (header: Header, group: Group, groupIndex: number) => ReactNode
  estimateGroupHeaderSize?: (header: Header, group: Group, groupIndex: number) => number
  /** Without it no group has a footer. */
  renderGroupFooter?: (footer: Footer, group: Group, groupIndex: number) => ReactNode
  estimateGroupFooterSize?: (footer: Footer, group: Group, groupIndex: number) => number
}

const HEADER_SIZE = 32
const FOOTER_SIZE = 32

type RowFunctions<Group, Item, Header, Footer> = Pick<
  GroupedVirtualListProps<Group, Item, Header, Footer>,
  | 'renderItem'
  | 'estimateItemSize'
  | 'renderGroupHeader'
  | 'renderGroupFooter'
  | 'estimateGroupHeaderSize'
  | 'estimateGroupFooterSize'
>

/** The rows of all groups, how they are drawn, and what is left for the list itself. */
export function useGroupedRows<Group, Item, Header, Footer>({
  groups,
  renderItem,
  estimateItemSize,
  renderGroupHeader,
  estimateGroupHeaderSize,
  renderGroupFooter,
  estimateGroupFooterSize,
  ...rest
}: GroupedVirtualListProps<Group, Item, Header, Footer>) {
  const hasHeaders = renderGroupHeader !== undefined
  const hasFooters = renderGroupFooter !== undefined
  const rows = useMemo(
    () => buildGroupedVirtualRows(groups, hasHeaders, hasFooters),
    [groups, hasHeaders, hasFooters],
  )
  const functions = {
    renderItem,
    estimateItemSize,
    renderGroupHeader,
    estimateGroupHeaderSize,
    renderGroupFooter,
    estimateGroupFooterSize,
  }
  return { rows, functions, rest }
}

/** Groups with their headers, items and footers in one long list; only what is in sight is in the page. */
export function GroupedVirtualList<Group, Item, Header = ReactNode, Footer = ReactNode>(
  props: GroupedVirtualListProps<Group, Item, Header, Footer>,
) {
  const { rows, functions, rest } = useGroupedRows(props)
  const places = useMemo(() => namePlaces(rows), [rows])
  const getPlace = useCallback((index: number) => places[index]!, [places])
  return (
    <DynamicVirtualList
      getItemKey={getPlace}
      {...rest}
      list={rows}
      estimateSize={(index) => estimateRow(rows[index], functions)}
    >
      {(row) => renderRow(row, functions)}
    </DynamicVirtualList>
  )
}

export function estimateRow<Group, Item, Header, Footer>(
  row: GroupedRow<Group, Item, Header, Footer> | undefined,
  {
    estimateItemSize,
    estimateGroupHeaderSize,
    estimateGroupFooterSize,
  }: RowFunctions<Group, Item, Header, Footer>,
): number {
  switch (row?.type) {
    case 'item':
      return estimateItemSize(row.item, row.itemIndex, row.group, row.groupIndex, row.itemIndexInGroup)
    case 'group-header':
      return estimateGroupHeaderSize?.(row.header, row.group, row.groupIndex) ?? HEADER_SIZE
    case 'group-footer':
      return estimateGroupFooterSize?.(row.footer, row.group, row.groupIndex) ?? FOOTER_SIZE
    default:
      return 0
  }
}

export function renderRow<Group, Item, Header, Footer>(
  row: GroupedRow<Group, Item, Header, Footer>,
  { renderItem, renderGroupHeader, renderGroupFooter }: RowFunctions<Group, Item, Header, Footer>,
): ReactNode {
  switch (row.type) {
    case 'item':
      return renderItem(row.item, row.itemIndex, row.group, row.groupIndex, row.itemIndexInGroup)
    case 'group-header':
      return renderGroupHeader?.(row.header, row.group, row.groupIndex)
    case 'group-footer':
      return renderGroupFooter?.(row.footer, row.group, row.groupIndex)
  }
}
