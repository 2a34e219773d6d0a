import type { Active, Over } from '@dnd-kit/core'

import type { GroupedRow } from './rows'

/** What a dragged row, or one that takes a drop, says of itself. */
export interface ItemDragData<Group = unknown, Item = unknown> {
  rowType: 'item'
  group: Group
  groupId: string
  groupIndex: number
  item: Item
  itemId: string
  itemIndex: number
  itemIndexInGroup: number
}
/** Of a header or a footer. */
export interface GroupDragData<Group = unknown> {
  rowType: 'group'
  group: Group
  groupId: string
  groupIndex: number
}
export type GroupedDragData<Group = unknown, Item = unknown> =
  | ItemDragData<Group, Item>
  | GroupDragData<Group>

export type DropPosition = 'before' | 'after'

/** Where the drag would be dropped now. */
export interface DropState {
  rowType: GroupedDragData['rowType']
  targetId: string
  targetGroupId: string
  position: DropPosition
}

export interface ActiveDragState<Group = unknown, Item = unknown> {
  active: GroupedDragData<Group, Item>
  blockedGroupIds: ReadonlySet<string>
}

export interface DragCapabilities {
  groups: boolean
  items: boolean
  itemSameGroup: boolean
  itemCrossGroup: boolean
}

export type DragStartPayload<Group = unknown, Item = unknown> =
  | {
      type: 'item'
      activeId: string
      activeItem: Item
      sourceGroup: Group
      sourceGroupId: string
      /** In its group. */
      sourceIndex: number
    }
  | { type: 'group'; activeGroup: Group; activeGroupId: string; sourceIndex: number }

export interface ItemDropPayload<Group = unknown, Item = unknown> {
  type: 'item'
  activeId: string
  activeItem: Item
  /** The id of an item, or of a group over a header or footer. */
  overId: string
  overItem?: Item
  overType: GroupedDragData['rowType']
  position: DropPosition
  sourceGroup: Group
  sourceGroupId: string
  sourceIndex: number
  targetGroup: Group
  targetGroupId: string
  targetIndex: number
}
interface GroupDropPayload<Group = unknown, Item = unknown> {
  type: 'group'
  activeGroup: Group
  activeGroupId: string
  overGroup: Group
  overGroupId: string
  overItem?: Item
  overType: GroupedDragData['rowType']
  sourceIndex: number
  targetIndex: number
}
export type DropPayload<Group = unknown, Item = unknown> =
  | ItemDropPayload<Group, Item>
  | GroupDropPayload<Group, Item>

type CanDropGroup<Group, Item> = (context: Omit<GroupDropPayload<Group, Item>, 'type'>) => boolean
type CanDropItem<Group, Item> = (
  context: Pick<
    ItemDropPayload<Group, Item>,
    | 'activeId'
    | 'activeItem'
    | 'overId'
    | 'overItem'
    | 'overType'
    | 'sourceGroup'
    | 'sourceGroupId'
    | 'sourceIndex'
    | 'targetIndex'
  > & { overGroup: Group; overGroupId: string },
) => boolean

export interface DropRules<Group, Item> {
  capabilities: DragCapabilities
  /** Absent: every group may go everywhere. */
  canDropGroup?: CanDropGroup<Group, Item>
  canDropItem?: CanDropItem<Group, Item>
}

// An item and a group may have the same id.
export const toItemSortableId = (itemId: string): string => `item:${itemId}`
export const toGroupSortableId = (groupId: string): string => `group:${groupId}`
export const toGroupFooterDroppableId = (groupId: string): string => `group-footer:${groupId}`

const isDragData = (data: unknown): data is GroupedDragData => {
  const { rowType, groupId } = (data ?? {}) as Partial<GroupedDragData>
  return (rowType === 'item' || rowType === 'group') && typeof groupId === 'string'
}

export function buildDragStartPayload<Group, Item>(
  active: GroupedDragData<Group, Item>,
): DragStartPayload<Group, Item> {
  const { group, groupId, groupIndex } = active
  if (active.rowType === 'group') {
    return { type: 'group', activeGroup: group, activeGroupId: groupId, sourceIndex: groupIndex }
  }
  return {
    type: 'item',
    activeId: active.itemId,
    activeItem: active.item,
    sourceGroup: group,
    sourceGroupId: groupId,
    sourceIndex: active.itemIndexInGroup,
  }
}

/** Nothing when a group is held over itself. */
function buildDragEndPayload<Group, Item>(
  active: GroupedDragData<Group, Item>,
  over: GroupedDragData<Group, Item>,
  position: DropPosition,
): DropPayload<Group, Item> | undefined {
  const overItem = over.rowType === 'item' ? { overItem: over.item } : undefined
  if (active.rowType === 'group') {
    if (active.groupId === over.groupId) return undefined
    return {
      type: 'group',
      activeGroup: active.group,
      activeGroupId: active.groupId,
      overGroup: over.group,
      overGroupId: over.groupId,
      ...overItem,
      overType: over.rowType,
      sourceIndex: active.groupIndex,
      targetIndex: over.groupIndex,
    }
  }
  return {
    type: 'item',
    activeId: active.itemId,
    activeItem: active.item,
    overId: targetIdOf(over),
    ...overItem,
    overType: over.rowType,
    position,
    sourceGroup: active.group,
    sourceGroupId: active.groupId,
    sourceIndex: active.itemIndexInGroup,
    targetGroup: over.group,
    targetGroupId: over.groupId,
    targetIndex: over.rowType === 'item' ? over.itemIndexInGroup : 0,
  }
}

export const targetIdOf = (data: GroupedDragData): string =>
  data.rowType === 'item' ? data.itemId : data.groupId

// ---- from what the pointer does ---------------------------------------------------------------------------

/** What is read of the events of the drag library. */
export interface DropEvent {
  active: Pick<Active, 'data' | 'rect'>
  over: Pick<Over, 'data' | 'rect'> | null
}

const centreOf = (rect: { top: number; height: number } | null | undefined): number | undefined =>
  rect ? rect.top + rect.height / 2 : undefined

function getItemDropPosition(event: DropEvent, active: GroupedDragData, over: GroupedDragData): DropPosition {
  if (over.rowType === 'group') return 'before'
  const { translated, initial } = event.active.rect.current
  const dragged = centreOf(translated ?? initial)
  const target = centreOf(event.over?.rect)
  if (dragged !== undefined && target !== undefined) return dragged < target ? 'before' : 'after'
  const isAbove =
    active.rowType === 'item' &&
    active.groupId === over.groupId &&
    over.itemIndexInGroup < active.itemIndexInGroup
  return isAbove ? 'before' : 'after'
}

export interface Drop<Group = unknown, Item = unknown> {
  active: GroupedDragData<Group, Item>
  over: GroupedDragData<Group, Item>
  payload: DropPayload<Group, Item>
  position: DropPosition
}

type Remembered<Group, Item> = GroupedDragData<Group, Item> | undefined

/** The dragged row may have scrolled out of the page: then what was remembered of it counts. */
function readDrop<Group, Item>(event: DropEvent, remembered: Remembered<Group, Item>) {
  const dragged: unknown = event.active.data.current
  const over: unknown = event.over?.data.current
  return {
    active: (isDragData(dragged) ? dragged : remembered) as Remembered<Group, Item>,
    over: (isDragData(over) ? over : undefined) as Remembered<Group, Item>,
  }
}

function toDrop<Group, Item>(
  active: GroupedDragData<Group, Item>,
  over: GroupedDragData<Group, Item>,
  position: DropPosition,
): Drop<Group, Item> | undefined {
  const payload = buildDragEndPayload(active, over, position)
  return payload && { active, over, payload, position }
}

export function buildDropPayloadFromEvent<Group, Item>(
  event: DropEvent,
  activeDragData?: GroupedDragData<Group, Item>,
): Drop<Group, Item> | undefined {
  const { active, over } = readDrop(event, activeDragData)
  return active && over && toDrop(active, over, getItemDropPosition(event, active, over))
}

function getDropPositionFromState(
  over: GroupedDragData,
  dropState: DropState | undefined,
): DropPosition | undefined {
  const isMeant =
    dropState?.rowType === over.rowType &&
    dropState.targetId === targetIdOf(over) &&
    dropState.targetGroupId === over.groupId
  return isMeant ? dropState.position : undefined
}

/** As shown to the user: what `dropState` says of the target goes before what the rectangles say. */
export function buildDropPayloadFromStateOrEvent<Group, Item>(
  event: DropEvent,
  activeDragData: GroupedDragData<Group, Item> | undefined,
  dropState: DropState | undefined,
  /** By group, what stands for its end: an item dropped on a header or footer goes there. */
  groupAppendDropTargets: ReadonlyMap<string, GroupedDragData<Group, Item>>,
): Drop<Group, Item> | undefined {
  const { active, over } = readDrop(event, activeDragData)
  if (!active || !over) return undefined
  const position = getDropPositionFromState(over, dropState)
  const end =
    position && active.rowType === 'item' && over.rowType === 'group'
      ? groupAppendDropTargets.get(over.groupId)
      : undefined
  if (end) return toDrop(active, end, 'after')
  return toDrop(active, over, position ?? getItemDropPosition(event, active, over))
}

// ---- what may go where ------------------------------------------------------------------------------------

export function shouldDropPayload<Group, Item>(
  payload: DropPayload<Group, Item>,
  capabilities: DragCapabilities,
  canDropGroup?: CanDropGroup<Group, Item>,
  canDropItem?: CanDropItem<Group, Item>,
): boolean {
  if (payload.type === 'group') {
    const { type: _, ...context } = payload
    return capabilities.groups && (canDropGroup?.(context) ?? true)
  }
  const isSameGroup = payload.sourceGroupId === payload.targetGroupId
  if (!capabilities.items || !(isSameGroup ? capabilities.itemSameGroup : capabilities.itemCrossGroup)) {
    return false
  }
  const { type: _, position: __, targetGroup, targetGroupId, ...rest } = payload
  return canDropItem?.({ ...rest, overGroup: targetGroup, overGroupId: targetGroupId }) ?? true
}

/** The groups in which the dragged row can be dropped nowhere. */
export function findBlockedGroups<Group, Item>(
  active: GroupedDragData<Group, Item>,
  targets: readonly GroupedDragData<Group, Item>[],
  { capabilities, canDropGroup, canDropItem }: DropRules<Group, Item>,
): Set<string> {
  const blocked = new Set(targets.map(({ groupId }) => groupId))
  if (active.rowType === 'group') blocked.delete(active.groupId)
  for (const target of targets) {
    if (!blocked.has(target.groupId)) continue
    const isItself = active.rowType === 'item' && target.rowType === 'item' && target.itemId === active.itemId
    const payload = isItself ? undefined : buildDragEndPayload(active, target, 'before')
    if (payload && shouldDropPayload(payload, capabilities, canDropGroup, canDropItem)) {
      blocked.delete(target.groupId)
    }
  }
  return blocked
}

export function getDropTargetRowState({
  activeDragState,
  groupId,
  overDropState,
  rowId,
  rowType,
}: {
  activeDragState: Pick<ActiveDragState, 'blockedGroupIds'> | undefined
  groupId: string
  overDropState?: DropState
  rowId?: string
  rowType?: DropState['rowType']
}): { isBlocked: boolean; isAllowedTarget: boolean } {
  const isBlocked = activeDragState?.blockedGroupIds.has(groupId) ?? false
  const isTarget =
    rowId !== undefined && overDropState?.rowType === rowType && overDropState?.targetId === rowId
  return { isBlocked, isAllowedTarget: !isBlocked && rowType !== undefined && isTarget }
}

export function dragDataOf<Group, Item>(
  row: GroupedRow<Group, Item, unknown, unknown>,
  groupId: string,
  getItemId: (row: Extract<GroupedRow<Group, Item, unknown, unknown>, { type: 'item' }>) => string,
): GroupedDragData<Group, Item> {
  const { group, groupIndex } = row
  if (row.type !== 'item') return { rowType: 'group', group, groupId, groupIndex }
  const { item, itemIndex, itemIndexInGroup } = row
  return {
    rowType: 'item',
    group,
    groupId,
    groupIndex,
    item,
    itemId: getItemId(row),
    itemIndex,
    itemIndexInGroup,
  }
}
