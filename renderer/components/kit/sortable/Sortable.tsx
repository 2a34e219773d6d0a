import {
  closestCenter,
  defaultDropAnimationSideEffects,
  DndContext,
  type DragCancelEvent,
  type DragEndEvent,
  DragOverlay,
  type DragStartEvent,
  type DraggableAttributes,
  type DraggableSyntheticListeners,
  type DropAnimation,
  KeyboardSensor,
  TouchSensor,
  type UniqueIdentifier,
  useSensor,
  useSensors,
} from '@dnd-kit/core'
import {
  horizontalListSortingStrategy,
  rectSortingStrategy,
  SortableContext,
  sortableKeyboardCoordinates,
  useSortable,
  verticalListSortingStrategy,
} from '@dnd-kit/sortable'
import { CSS, type Transform } from '@dnd-kit/utilities'
import { type ComponentProps, type CSSProperties, type ReactNode, type Ref, useEffect, useState } from 'react'
import { createPortal } from 'react-dom'

import { cn } from '../classes'
import { layers } from '../layers'
import { mergeUiProps } from '../uiProps'
import { PortalSafePointerSensor } from './PortalSafePointerSensor'
import { modifiersFor, type SortableRestrictions } from './restrictions'
import { useDragSpeech } from './useDragSpeech'

interface DragHandleProps {
  ref: (element: HTMLElement | null) => void
  attributes: DraggableAttributes
  listeners: DraggableSyntheticListeners
}

export interface ItemRenderState {
  dragging: boolean
  /** Whether this is the floating copy under the pointer. */
  overlay: boolean
  /** For the element that starts the drag, when only a handle does. */
  dragHandleProps?: DragHandleProps
}

type RenderItem<T> = (item: T, state: ItemRenderState) => ReactNode

/** Options for the look and behaviour of the items. */
interface ItemOptions {
  itemStyle?: CSSProperties
  disabled?: boolean
  /** Drags a floating copy and leaves the item in its place. */
  useDragOverlay?: boolean
  /** Shows the item left in place, faintly. */
  showGhost?: boolean
  /** Only the element with `dragHandleProps` starts a drag. */
  dragHandle?: boolean
  /** The items themselves can't be focused, because buttons in them move them by keyboard. */
  isPointerOnly?: boolean
}

export interface SortableDisplayOptions extends ItemOptions {
  layout?: 'list' | 'grid'
  /** Space between the items: pixels or a length. */
  gap?: number | string
  className?: string
  listStyle?: CSSProperties
  restrictions?: SortableRestrictions
}

export interface SortableProps<T> extends SortableDisplayOptions {
  items: readonly T[]
  itemKey: keyof T | ((item: T) => UniqueIdentifier)
  renderItem: RenderItem<T>
  /** Name of an item for screen readers. */
  nameOf?: (item: T) => string
  /** Whether an item can't be dragged itself; others can still be moved past it. */
  isFixed?: (item: T) => boolean
  onSortEnd: (change: { oldIndex: number; newIndex: number }) => void
  onDragStart?: (event: DragStartEvent) => void
  onDragEnd?: (event: DragEndEvent) => void
  onDragCancel?: (event: DragCancelEvent) => void
  horizontal?: boolean
}

/** Distance in pixels after which a press becomes a drag, so that items can still be clicked. */
const DRAG_DISTANCE = 5
const TOUCH_HOLD = { delay: 250, tolerance: 5 }
const GHOST_OPACITY = 0.25

const dropAnimation: DropAnimation = {
  duration: 160,
  sideEffects: defaultDropAnimationSideEffects({ styles: { active: { opacity: String(GHOST_OPACITY) } } }),
}

/** A list that is sorted by drag and drop, or by keyboard: Space picks an item up and drops it, arrow keys move it. */
export function Sortable<T>({
  items,
  itemKey,
  renderItem,
  nameOf,
  isFixed,
  onSortEnd,
  onDragStart,
  onDragEnd,
  onDragCancel,
  layout = 'list',
  horizontal = false,
  gap,
  className,
  listStyle,
  restrictions = { axis: layout === 'list', windowEdges: true },
  ...itemOptions
}: SortableProps<T>) {
  const speech = useDragSpeech()
  const { disabled = false, useDragOverlay = true, itemStyle } = itemOptions
  const [activeId, setActiveId] = useState<UniqueIdentifier | null>(null)
  const sensors = useSensors(
    useSensor(PortalSafePointerSensor, { activationConstraint: { distance: DRAG_DISTANCE } }),
    useSensor(TouchSensor, { activationConstraint: TOUCH_HOLD }),
    useSensor(KeyboardSensor, { coordinateGetter: sortableKeyboardCoordinates }),
  )

  const idOf = (item: T) =>
    typeof itemKey === 'function' ? itemKey(item) : (item[itemKey] as UniqueIdentifier)
  const ids = items.map(idOf)
  const activeIndex = activeId === null ? -1 : ids.indexOf(activeId)
  const active = items[activeIndex]
  const listStrategy = horizontal ? horizontalListSortingStrategy : verticalListSortingStrategy

  const endDrag = (event: DragEndEvent) => {
    setActiveId(null)
    onDragEnd?.(event)
    const oldIndex = ids.indexOf(event.active.id)
    const newIndex = event.over ? ids.indexOf(event.over.id) : -1
    if (oldIndex !== -1 && newIndex !== -1 && oldIndex !== newIndex) onSortEnd({ oldIndex, newIndex })
  }

  return (
    <DndContext
      sensors={sensors}
      collisionDetection={closestCenter}
      modifiers={modifiersFor(restrictions, horizontal)}
      accessibility={speech}
      onDragStart={(event) => {
        setActiveId(event.active.id)
        onDragStart?.(event)
      }}
      onDragEnd={endDrag}
      onDragCancel={(event) => {
        setActiveId(null)
        onDragCancel?.(event)
      }}
    >
      <SortableContext
        items={ids}
        strategy={layout === 'grid' ? rectSortingStrategy : listStrategy}
        disabled={disabled}
      >
        <div
          data-ui="ui.sortable"
          data-layout={layout}
          className={cn('flex', layout === 'grid' ? 'flex-wrap' : !horizontal && 'flex-col', className)}
          style={{ gap, ...listStyle }}
        >
          {items.map((item, index) => (
            <SortableItem
              key={ids[index]}
              {...itemOptions}
              disabled={disabled || isFixed?.(item)}
              item={item}
              id={ids[index]!}
              index={index}
              renderItem={renderItem}
              name={nameOf?.(item)}
            />
          ))}
        </div>
      </SortableContext>
      {useDragOverlay &&
        createPortal(
          <DragOverlay
            zIndex={layers.dragged}
            dropAnimation={matchMedia('(prefers-reduced-motion: reduce)').matches ? null : dropAnimation}
          >
            {active !== undefined && (
              <ItemRenderer
                item={active}
                index={activeIndex}
                renderItem={renderItem}
                itemStyle={itemStyle}
                dragging
                overlay
              />
            )}
          </DragOverlay>,
          // Not inside the tab: the overlay is positioned from the corner of the window, and would start at that of the
          // tab.
          document.body,
        )}
    </DndContext>
  )
}

interface SortableItemProps<T> extends ItemOptions {
  item: T
  id: UniqueIdentifier
  index: number
  renderItem: RenderItem<T>
  name?: string
}

export function SortableItem<T>({
  item,
  id,
  index,
  renderItem,
  name,
  itemStyle,
  disabled = false,
  useDragOverlay = true,
  showGhost = true,
  dragHandle = false,
  isPointerOnly = false,
}: SortableItemProps<T>) {
  const sortable = useSortable({
    id,
    disabled: { draggable: disabled, droppable: false },
    // An item may hold buttons and so must not be one itself.
    attributes: { role: dragHandle ? 'button' : 'group' },
  })
  const { attributes, listeners, isDragging, setActivatorNodeRef } = sortable
  return (
    <ItemRenderer
      ref={sortable.setNodeRef}
      data-drag-id={id}
      // Set as the activator, so that keys pressed on a button inside the item don't start a drag.
      activatorRef={dragHandle ? undefined : setActivatorNodeRef}
      item={item}
      index={index}
      renderItem={renderItem}
      itemStyle={itemStyle}
      dragging={isDragging}
      overlay={isDragging && !useDragOverlay}
      ghost={showGhost && useDragOverlay && isDragging}
      transform={sortable.transform}
      transition={sortable.transition}
      dragHandleProps={dragHandle ? { ref: setActivatorNodeRef, attributes, listeners } : undefined}
      listeners={dragHandle ? undefined : listeners}
      {...(dragHandle || disabled || isPointerOnly ? undefined : { ...attributes, 'aria-label': name })}
    />
  )
}

interface ItemRendererProps<T> extends Omit<ComponentProps<'div'>, 'ref'> {
  item: T
  index?: number
  renderItem: RenderItem<T>
  dragging?: boolean
  overlay?: boolean
  ghost?: boolean
  transform?: Transform | null
  transition?: string
  listeners?: DraggableSyntheticListeners
  itemStyle?: CSSProperties
  dragHandleProps?: DragHandleProps
  ref?: Ref<HTMLDivElement>
  activatorRef?: Ref<HTMLDivElement>
}

/** Renders an item, in its position or as the copy under the pointer. */
export function ItemRenderer<T>({
  item,
  index,
  renderItem,
  dragging = false,
  overlay = false,
  ghost = false,
  transform,
  transition,
  listeners,
  itemStyle,
  dragHandleProps,
  ref,
  activatorRef,
  ...rest
}: ItemRendererProps<T>) {
  useEffect(() => {
    if (!overlay) return
    document.body.style.cursor = 'grabbing'
    return () => void (document.body.style.cursor = '')
  }, [overlay])

  const isLeftBehind = dragging && !overlay
  return (
    <div
      ref={ref}
      data-ui="ui.item"
      data-index={index}
      className="box-border origin-top-left touch-manipulation"
      style={{
        transition,
        transform: CSS.Transform.toString(transform ?? null),
        ...itemStyle,
        ...(overlay && { zIndex: layers.dragged, position: 'relative' }),
      }}
    >
      <div
        ref={activatorRef}
        {...mergeUiProps(rest, 'ui.item')}
        {...listeners}
        // Otherwise the next row would cover the focus ring.
        className="relative origin-center rounded-[inherit] focus-visible:z-1"
        style={{
          transform: overlay ? 'scale(1.02)' : undefined,
          opacity: isLeftBehind ? (ghost ? GHOST_OPACITY : 0) : 1,
          zIndex: isLeftBehind ? 0 : undefined,
          cursor: overlay ? 'inherit' : (itemStyle?.cursor ?? 'pointer'),
          pointerEvents: overlay ? 'none' : undefined,
        }}
      >
        {renderItem(item, { dragging, overlay, dragHandleProps })}
      </div>
    </div>
  )
}
