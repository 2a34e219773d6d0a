import { useDraggable, useDroppable } from '@dnd-kit/core'
import { type ReactNode, useCallback } from 'react'

import { cn } from '../kit'
import {
  type ActiveDragState,
  type DropPosition,
  type DropState,
  getDropTargetRowState,
  type GroupDragData,
  type ItemDragData,
  toGroupFooterDroppableId,
  toGroupSortableId,
  toItemSortableId,
} from './drag'

/** A line where the dragged row would go. */
function DropIndicator({ position }: { position: DropPosition }) {
  return (
    <div
      data-ui="ui.drop-indicator"
      data-drop-indicator={position}
      aria-hidden
      className={cn(
        'pointer-events-none absolute inset-x-2 z-1 h-0.5 rounded-full bg-primary',
        position === 'before' ? 'top-0' : 'bottom-0',
      )}
    />
  )
}

interface RowProps {
  /** The list takes neither drags nor drops. */
  disabled: boolean
  /** The row can be reached with Tab and moved with Space and the arrow keys. */
  hasKeyboardDrag: boolean
  dropIndicator?: DropPosition
  /** Part of a group that is being dragged. */
  isPlaceholder: boolean
  activeDragState: ActiveDragState | undefined
  children: ReactNode
}

/** Rows stay where they are during a drag; the line tells where the dragged one would go. */
export function SortableItemRow({
  data,
  disabled,
  canDrag,
  dropState,
  ...row
}: RowProps & { data: ItemDragData; canDrag: boolean; dropState: DropState | undefined }) {
  const id = toItemSortableId(data.itemId)
  const state = getDropTargetRowState({
    activeDragState: row.activeDragState,
    groupId: data.groupId,
    overDropState: dropState,
    rowId: data.itemId,
    rowType: 'item',
  })
  const drag = useDraggable({ id, data, disabled: disabled || !canDrag, attributes: { role: 'group' } })
  const drop = useDroppable({ id, data, disabled: disabled || (state.isBlocked && !drag.isDragging) })
  return (
    <RowFrame
      {...row}
      name="ui.sortable-item-row"
      id={id}
      state={state}
      drag={drag}
      canDrag={canDrag && !disabled}
      attach={drop.setNodeRef}
    />
  )
}

interface GroupRowProps extends RowProps {
  data: GroupDragData
  dropState?: DropState
}

export function GroupHeaderRow({ draggable, ...props }: GroupRowProps & { draggable: boolean }) {
  return draggable ? <SortableGroupHeaderRow {...props} /> : <DroppableGroupHeaderRow {...props} />
}

const headerState = ({ data, activeDragState, dropState }: GroupRowProps) =>
  getDropTargetRowState({
    activeDragState,
    groupId: data.groupId,
    overDropState: dropState,
    rowId: data.groupId,
    rowType: 'group',
  })

function SortableGroupHeaderRow(props: GroupRowProps) {
  const { data, disabled } = props
  const id = toGroupSortableId(data.groupId)
  const state = headerState(props)
  const isOff = disabled || state.isBlocked
  const drag = useDraggable({ id, data, disabled: isOff, attributes: { role: 'group' } })
  const drop = useDroppable({ id, data, disabled: isOff })
  return (
    <RowFrame
      {...props}
      name="ui.sortable-group-header-row"
      id={id}
      state={state}
      drag={drag}
      canDrag={!isOff}
      attach={drop.setNodeRef}
    />
  )
}

function DroppableGroupHeaderRow(props: GroupRowProps) {
  const { data, disabled } = props
  const state = headerState(props)
  const id = toGroupSortableId(data.groupId)
  const { isOver, setNodeRef } = useDroppable({ id, data, disabled: disabled || state.isBlocked })
  return (
    <RowFrame
      {...props}
      name="ui.droppable-group-header-row"
      id={id}
      state={state}
      isOver={isOver}
      attach={setNodeRef}
    />
  )
}

export function GroupFooterRow(props: Omit<GroupRowProps, 'dropState'>) {
  const { data, disabled, activeDragState } = props
  const state = getDropTargetRowState({ activeDragState, groupId: data.groupId })
  const id = toGroupFooterDroppableId(data.groupId)
  const { setNodeRef } = useDroppable({ id, data, disabled: disabled || state.isBlocked })
  return <RowFrame {...props} name="ui.group-footer-row" state={state} attach={setNodeRef} />
}

interface RowFrameProps extends Pick<
  RowProps,
  'hasKeyboardDrag' | 'dropIndicator' | 'isPlaceholder' | 'children'
> {
  name: string
  /** By which drags know the row. */
  id?: string
  state: ReturnType<typeof getDropTargetRowState>
  attach: (element: HTMLElement | null) => void
  drag?: ReturnType<typeof useDraggable>
  canDrag?: boolean
  isOver?: boolean
}

const flag = (isSet: boolean | undefined) => (isSet ? '' : undefined)

function RowFrame({
  name,
  id,
  state: { isBlocked, isAllowedTarget },
  attach,
  drag,
  canDrag = false,
  isOver,
  hasKeyboardDrag,
  dropIndicator,
  isPlaceholder,
  children,
}: RowFrameProps) {
  const setDragNode = drag?.setNodeRef
  const setActivator = drag?.setActivatorNodeRef
  const ref = useCallback(
    (element: HTMLDivElement | null) => {
      attach(element)
      setDragNode?.(element)
      // Named as the activator, so that keys pressed on a button inside stay that button's own.
      setActivator?.(element)
    },
    [attach, setDragNode, setActivator],
  )
  const isFaint = drag?.isDragging || isPlaceholder || isBlocked
  return (
    <div
      ref={ref}
      data-ui={name}
      data-drag-id={id}
      data-dragging={flag(drag?.isDragging)}
      data-over={flag(isOver)}
      data-drop-blocked={flag(isBlocked)}
      data-drop-invalid={flag(isBlocked)}
      data-drop-allowed={flag(isAllowedTarget)}
      data-drop-target={flag(isAllowedTarget)}
      {...(canDrag && drag?.listeners)}
      {...(canDrag && hasKeyboardDrag && drag?.attributes)}
      className={cn(
        'relative rounded-md',
        isFaint && 'opacity-50',
        isBlocked && 'cursor-not-allowed *:pointer-events-none',
      )}
    >
      {dropIndicator && <DropIndicator position={dropIndicator} />}
      {children}
    </div>
  )
}
