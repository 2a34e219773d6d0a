import type { ReactNode } from 'react'

export interface GroupEntry<Group, Item, Header = ReactNode, Footer = ReactNode> {
  group: Group
  items: readonly Item[]
  header?: Header
  footer?: Footer
}

interface GroupHeaderRowData<Group, Header> {
  type: 'group-header'
  group: Group
  groupIndex: number
  header: Header
}
interface ItemRowData<Group, Item> {
  type: 'item'
  group: Group
  groupIndex: number
  item: Item
  /** Counts on over all groups. */
  itemIndex: number
  itemIndexInGroup: number
}
interface GroupFooterRowData<Group, Footer> {
  type: 'group-footer'
  group: Group
  groupIndex: number
  footer: Footer
}
export type GroupedRow<Group, Item, Header = ReactNode, Footer = ReactNode> =
  | GroupHeaderRowData<Group, Header>
  | ItemRowData<Group, Item>
  | GroupFooterRowData<Group, Footer>

/** The groups one below the other, as the rows of one list. */
export function buildGroupedVirtualRows<Group, Item, Header, Footer>(
  groups: readonly GroupEntry<Group, Item, Header, Footer>[],
  hasGroupHeader: boolean,
  hasGroupFooter: boolean,
): GroupedRow<Group, Item, Header, Footer>[] {
  const rows: GroupedRow<Group, Item, Header, Footer>[] = []
  let itemIndex = 0
  groups.forEach(({ group, items, header, footer }, groupIndex) => {
    if (hasGroupHeader && header != null) rows.push({ type: 'group-header', group, groupIndex, header })
    items.forEach((item, itemIndexInGroup) => {
      rows.push({ type: 'item', group, groupIndex, item, itemIndex, itemIndexInGroup })
      itemIndex += 1
    })
    if (hasGroupFooter && footer != null) rows.push({ type: 'group-footer', group, groupIndex, footer })
  })
  return rows
}

/** Where an item or a footer stands among all rows. */
export function getGroupedVirtualListRowIndex<Group, Item, Header, Footer>(
  groups: readonly GroupEntry<Group, Item, Header, Footer>[],
  itemId: string,
  getItemId: (item: Item) => string,
  getFooterId?: (group: Group, footer: Footer) => string,
): number | undefined {
  let row = 0
  for (const { group, header, items, footer } of groups) {
    if (header != null) row += 1
    for (const item of items) {
      if (getItemId(item) === itemId) return row
      row += 1
    }
    if (footer == null) continue
    if (getFooterId?.(group, footer) === itemId) return row
    row += 1
  }
  return undefined
}
