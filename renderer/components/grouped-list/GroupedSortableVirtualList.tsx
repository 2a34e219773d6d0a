import {
  closestCenter,
  type CollisionDetection,
  DndContext,
  DragOverlay,
  KeyboardCode,
  type KeyboardCoordinateGetter,
  KeyboardSensor,
  pointerWithin,
  TouchSensor,
  useSensor,
  useSensors,
} from '@dnd-kit/core'
import { sortableKeyboardCoordinates } from '@dnd-kit/sortable'
import { type ReactNode, useState } from 'react'
import { createPortal } from 'react-dom'

import { DynamicVirtualList, layers, PortalSafePointerSensor, useDragSpeech } from '../kit'
import {
  type ActiveDragState,
  buildDragStartPayload,
  buildDropPayloadFromEvent,
  buildDropPayloadFromStateOrEvent,
  type DragCapabilities,
  type DragStartPayload,
  type Drop,
  dragDataOf,
  type DropEvent,
  type DropPayload,
  type DropPosition,
  type DropRules,
  type DropState,
  findBlockedGroups,
  type GroupDragData,
  type GroupedDragData,
  type ItemDragData,
  shouldDropPayload,
  targetIdOf,
} from './drag'
import { estimateRow, type GroupedVirtualListProps, renderRow, useGroupedRows } from './GroupedVirtualList'
import type { GroupedRow } from './rows'
import { GroupFooterRow, GroupHeaderRow, SortableItemRow } from './rowViews'

interface GroupedSortableVirtualListProps<
  Group,
  Item,
  Header = ReactNode,
  Footer = ReactNode,
> extends GroupedVirtualListProps<Group, Item, Header, Footer> {
  getGroupId: (group: Group, groupIndex: number) => string
  getItemId: (
    item: Item,
    itemIndex: number,
    group: Group,
    groupIndex: number,
    itemIndexInGroup: number,
  ) => string
  disabled?: boolean
  /** What may be moved; items everywhere and groups not at all unless said otherwise. */
  dragCapabilities?: Partial<DragCapabilities>
  canDragGroup?: (group: Group, groupIndex: number) => boolean
  canDragItem?: (
    item: Item,
    itemIndex: number,
    group: Group,
    groupIndex: number,
    itemIndexInGroup: number,
  ) => boolean
  canDropGroup?: DropRules<Group, Item>['canDropGroup']
  canDropItem?: DropRules<Group, Item>['canDropItem']
  onMoveStart?: (payload: DragStartPayload<Group, Item>) => void
  /** Also when nothing was moved. */
  onMoveEnd?: () => void
  /** Every accepted move; the caller puts the lists in their new order. */
  onMove: (payload: DropPayload<Group, Item>) => void
  /** Default true. Off where the rows have keys of their own. */
  hasKeyboardDrag?: boolean
}

const DRAG_DISTANCE = 5
const TOUCH_HOLD = { delay: 250, tolerance: 5 }

/**
 * A grouped list whose items and groups can be moved. Rows stay where they are during a drag, since with headers
 * between them little would be learnt from rows that make room; a line shows the place instead.
 */
export function GroupedSortableVirtualList<Group, Item, Header = ReactNode, Footer = ReactNode>({
  getGroupId,
  getItemId,
  disabled = false,
  dragCapabilities,
  canDragGroup,
  canDragItem,
  canDropGroup,
  canDropItem,
  onMoveStart,
  onMoveEnd,
  onMove,
  hasKeyboardDrag = true,
  ...listProps
}: GroupedSortableVirtualListProps<Group, Item, Header, Footer>) {
  type Row = GroupedRow<Group, Item, Header, Footer>
  type DragData = GroupedDragData<Group, Item>
  const [dragged, setDragged] = useState<ActiveDragState<Group, Item> & { row: Row | undefined }>()
  const [dropState, setDropState] = useState<DropState>()
  const speech = useDragSpeech()
  const sensors = useSensors(
    useSensor(PortalSafePointerSensor, { activationConstraint: { distance: DRAG_DISTANCE } }),
    useSensor(TouchSensor, { activationConstraint: TOUCH_HOLD }),
    useSensor(KeyboardSensor, { coordinateGetter: pastTheNextRow }),
  )

  const { rows, functions, rest } = useGroupedRows(listProps)
  const capabilities: DragCapabilities = {
    groups: false,
    items: true,
    itemSameGroup: true,
    itemCrossGroup: true,
    ...dragCapabilities,
  }
  const rules = { capabilities, canDropGroup, canDropItem }
  const dataOf = (row: Row): DragData =>
    dragDataOf(row, getGroupId(row.group, row.groupIndex), (of) =>
      getItemId(of.item, of.itemIndex, of.group, of.groupIndex, of.itemIndexInGroup),
    )

  const isAccepted = (drop: Drop<Group, Item> | undefined): drop is Drop<Group, Item> =>
    drop !== undefined &&
    !(drop.payload.type === 'item' && drop.payload.overId === drop.payload.activeId) &&
    shouldDropPayload(drop.payload, capabilities, canDropGroup, canDropItem)

  const follow = (event: DropEvent) => {
    const drop = buildDropPayloadFromEvent<Group, Item>(event, dragged?.active)
    const next = isAccepted(drop) ? toDropState(drop) : undefined
    setDropState((state) => (isSameDropState(state, next) ? state : next))
  }
  const endDrag = () => {
    setDragged(undefined)
    setDropState(undefined)
    onMoveEnd?.()
  }
  const finish = (event: DropEvent) => {
    endDrag()
    const ends = new Map<string, DragData>()
    for (const row of rows) {
      const data = row.type === 'item' && dataOf(row)
      if (data && !(dragged && isSameTarget(data, dragged.active))) ends.set(data.groupId, data)
    }
    const drop = buildDropPayloadFromStateOrEvent(event, dragged?.active, dropState, ends)
    if (isAccepted(drop)) onMove(drop.payload)
  }

  const placeOfLine = dragged && dropState && findLine(rows, dragged.active, dropState, dataOf)

  const drawRow = (row: Row, index: number) => {
    const data = dataOf(row)
    const props = {
      disabled,
      hasKeyboardDrag,
      dropIndicator: placeOfLine?.index === index ? placeOfLine.position : undefined,
      isPlaceholder: dragged?.active.rowType === 'group' && dragged.active.groupId === data.groupId,
      activeDragState: dragged,
      children: renderRow(row, functions),
    }
    if (row.type === 'item') {
      const canDrag =
        capabilities.items &&
        (canDragItem?.(row.item, row.itemIndex, row.group, row.groupIndex, row.itemIndexInGroup) ?? true)
      return (
        <SortableItemRow {...props} data={data as ItemDragData} dropState={dropState} canDrag={canDrag} />
      )
    }
    const group = data as GroupDragData
    if (row.type === 'group-footer') return <GroupFooterRow {...props} data={group} />
    const draggable = !disabled && capabilities.groups && (canDragGroup?.(row.group, row.groupIndex) ?? true)
    return <GroupHeaderRow {...props} data={group} dropState={dropState} draggable={draggable} />
  }

  return (
    <DndContext
      sensors={sensors}
      collisionDetection={underPointer}
      accessibility={speech}
      onDragStart={({ active }) => {
        const data = active.data.current as DragData
        const targets = rows.map(dataOf)
        const index = targets.findIndex((target) => isSameTarget(target, data))
        setDragged({
          active: data,
          blockedGroupIds: findBlockedGroups(data, targets, rules),
          row: rows[index],
        })
        onMoveStart?.(buildDragStartPayload(data))
      }}
      onDragMove={follow}
      onDragEnd={finish}
      onDragCancel={endDrag}
    >
      <DynamicVirtualList {...rest} list={rows} estimateSize={(index) => estimateRow(rows[index], functions)}>
        {drawRow}
      </DynamicVirtualList>
      {createPortal(
        <DragOverlay zIndex={layers.dragged} dropAnimation={null}>
          {dragged?.row && (
            <div inert className="cursor-grabbing rounded-md bg-popover shadow-md">
              {renderRow(dragged.row, functions)}
            </div>
          )}
        </DragOverlay>,
        // Its place counts from the window's corner, and that of a tab from the tab's.
        document.body,
      )}
    </DndContext>
  )
}

const isSameTarget = (a: GroupedDragData, b: GroupedDragData): boolean =>
  a.rowType === b.rowType && targetIdOf(a) === targetIdOf(b)

const toDropState = ({ over, position }: Drop): DropState => ({
  rowType: over.rowType,
  targetId: targetIdOf(over),
  targetGroupId: over.groupId,
  position,
})

const isSameDropState = (a: DropState | undefined, b: DropState | undefined): boolean =>
  a?.targetId === b?.targetId &&
  a?.rowType === b?.rowType &&
  a?.targetGroupId === b?.targetGroupId &&
  a?.position === b?.position

/**
 * Where the line stands. An item over a header or footer goes to the end of that group; a group goes above the target
 * when it comes from below, and else below it.
 */
function findLine<Row extends { type: string }>(
  rows: readonly Row[],
  active: GroupedDragData,
  { rowType, targetId, targetGroupId, position }: DropState,
  dataOf: (row: Row) => GroupedDragData,
): { index: number; position: DropPosition } | undefined {
  if (active.rowType === 'item' && rowType === 'item') {
    return {
      index: rows.findIndex((row) => row.type === 'item' && targetIdOf(dataOf(row)) === targetId),
      position,
    }
  }
  const isInTarget = (row: Row) => dataOf(row).groupId === targetGroupId
  const first = rows.findIndex(isInTarget)
  if (first < 0) return undefined
  const isFromBelow = active.rowType === 'group' && active.groupIndex > dataOf(rows[first]!).groupIndex
  if (isFromBelow) return { index: first, position: 'before' }
  const isEnd = (row: Row) => isInTarget(row) && (active.rowType === 'group' || row.type !== 'group-footer')
  return { index: rows.findLastIndex(isEnd), position: 'after' }
}

/** The nearest group that takes the row may be far away: over one that takes none, nothing happens. */
const underPointer: CollisionDetection = (drag) =>
  drag.pointerCoordinates ? pointerWithin(drag) : closestCenter(drag)

/** A little past the row's middle, so that it counts as gone by. */
const pastTheNextRow: KeyboardCoordinateGetter = (event, context) => {
  const place = sortableKeyboardCoordinates(event, context)
  if (!place) return place
  return { ...place, y: place.y + (event.code === (KeyboardCode.Up as string) ? -1 : 1) }
}
