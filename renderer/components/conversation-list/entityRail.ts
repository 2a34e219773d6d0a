import type { ReactNode } from 'react'

/** An assistant or an agent in the list beside its conversations. */
export interface EntityRailItem {
  id: string
  name: string
  icon?: ReactNode
  tooltip?: ReactNode
  /** Such as the button for a new conversation. */
  trailingAction?: ReactNode
  pinned?: boolean
  orderKey?: string
  groupId?: string
  groupName?: string
  groupOrderKey?: string
  /** False for what only looks like an entity, such as "all chats". */
  reorderable?: boolean
}

const GROUP_SECTION_PREFIX = 'resource-entity-rail-section:'

export const toEntityRailSectionId = (groupId: string): string =>
  GROUP_SECTION_PREFIX + JSON.stringify(['group', groupId])

const GROUPED = 2
function rankOf({ reorderable, pinned, groupId }: EntityRailItem): number {
  if (reorderable === false) return 0
  if (pinned) return 1
  return groupId === undefined ? 3 : GROUPED
}

/** What is no entity first, then the pinned ones, then group by group, then those without a group. */
export const sortEntityRailItemsForGroupGrouping = (items: readonly EntityRailItem[]): EntityRailItem[] =>
  items.toSorted((a, b) => {
    const [left, right] = [rankOf(a), rankOf(b)]
    if (left !== right || left !== GROUPED) return left - right
    const [groupA = '', groupB = ''] = [a.groupOrderKey, b.groupOrderKey]
    return groupA === groupB ? 0 : groupA < groupB ? -1 : 1
  })

/** By the number of buttons at the end of a row: the name never runs under them. */
const TRAILING_ROOM = [
  '',
  'group-hover/item:pr-[28px] group-focus-within/item:pr-[28px] group-has-[[data-resource-list-item-actions][data-active]]/item:pr-[28px]',
  'group-hover/item:pr-[48px] group-focus-within/item:pr-[48px] group-has-[[data-resource-list-item-actions][data-active]]/item:pr-[48px]',
  'group-hover/item:pr-[64px] group-focus-within/item:pr-[64px] group-has-[[data-resource-list-item-actions][data-active]]/item:pr-[64px]',
]

export const getEntityRailTrailingActionPaddingClassName = (count: number): string =>
  TRAILING_ROOM[Math.min(Math.max(count, 0), 3)]!
