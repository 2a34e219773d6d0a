import {
  type ComponentProps,
  createContext,
  type ReactNode,
  useContext,
  useLayoutEffect,
  useRef,
} from 'react'

import { attachRef } from '../kit/attachRef'
import { cn, mergeUiProps, Tooltip } from '../kit'
import { useResourceListActions, useResourceListInternals, useResourceListRowState } from './context'
import { useLabelOverflow } from './useLabelOverflow'

/** 2 for rows below the header of their group. */
export const LevelContext = createContext(1)

const ItemContext = createContext<unknown>(undefined)

/** The item of the row that a part stands in. */
const useRowItem = <Item,>(): Item => useContext(ItemContext) as Item

interface ResourceListItemProps<Item> extends ComponentProps<'div'> {
  item: Item
  tooltip?: ReactNode
}

const TOOLTIP_DELAY = 500

const flag = (isSet: boolean) => (isSet ? '' : undefined)

/** One row. It draws again by itself when it is chosen, reached, renamed or dragged. */
export function Item<Item>({
  item,
  tooltip,
  id,
  tabIndex = -1,
  className,
  ref,
  onClick,
  onKeyDown,
  onAnimationEnd,
  ...rest
}: ResourceListItemProps<Item>) {
  const { ui, optionId, getItemId } = useResourceListInternals()
  const { selectItem } = useResourceListActions()
  const itemId = getItemId(item)
  const { active, dragging, renaming, revealFocused, selected } = useResourceListRowState(itemId)
  const element = useRef<HTMLDivElement>(null)

  useLayoutEffect(() => {
    if (!renaming && ui.takeFocusRequest(itemId)) element.current?.focus({ preventScroll: true })
  })

  const row = (
    <div
      {...mergeUiProps(rest, 'chat.item.option')}
      ref={(node) => {
        element.current = node
        return node ? attachRef(ref, node) : undefined
      }}
      id={id ?? optionId(itemId)}
      role="treeitem"
      aria-level={useContext(LevelContext)}
      aria-selected={selected}
      tabIndex={tabIndex}
      data-item-id={itemId}
      data-active-descendant={flag(active)}
      data-selected={flag(selected)}
      data-reveal-focus={flag(revealFocused)}
      data-dragging={flag(dragging)}
      className={cn(
        'group/item relative flex h-8 cursor-default items-center gap-2 rounded-md px-2 text-sm -outline-offset-2 select-none',
        selected ? 'bg-sidebar-accent' : 'text-muted-foreground hover:bg-sidebar-accent/60',
        active && !selected && 'focus-visible:bg-sidebar-accent',
        revealFocused && 'animation-locate-highlight',
        className,
      )}
      onAnimationEnd={(event) => {
        if (revealFocused && event.target === event.currentTarget) ui.setRevealFocus(null)
        onAnimationEnd?.(event)
      }}
      onClick={(event) => {
        selectItem(itemId)
        onClick?.(event)
      }}
      onKeyDown={(event) => {
        onKeyDown?.(event)
        if (event.defaultPrevented || event.target !== event.currentTarget) return
        if (!['Enter', ' ', 'Spacebar'].includes(event.key) || event.nativeEvent.isComposing) return
        event.preventDefault()
        event.currentTarget.click()
      }}
    />
  )
  return (
    <ItemContext value={item}>
      {tooltip ? (
        <Tooltip content={tooltip} placement="right" sideOffset={4} delay={TOOLTIP_DELAY} fullWidthTrigger>
          {row}
        </Tooltip>
      ) : (
        row
      )}
    </ItemContext>
  )
}

interface LeadingSlotProps extends ComponentProps<'span'> {
  variant?: 'item' | 'loading'
}

/** Room for a row's icon. */
export function ItemLeadingSlot({ variant = 'item', className, children, ...rest }: LeadingSlotProps) {
  return (
    <span
      {...mergeUiProps(rest, 'chat.resource-list-leading-slot')}
      data-resource-list-leading-slot="true"
      data-variant={variant}
      aria-hidden={children ? undefined : true}
      className={cn(
        'flex size-5 shrink-0 items-center justify-center [&_svg]:size-4',
        variant === 'loading' && 'rounded-md',
        className,
      )}
    >
      {children}
    </span>
  )
}

/** A title on one line; where it doesn't fit, the whole is shown under the pointer. */
export function ItemTitle({ className, children, title, ...rest }: ComponentProps<'span'>) {
  const { selected } = useResourceListRowState(useResourceListInternals().getItemId(useRowItem()))
  const text = typeof children === 'string' ? children : undefined
  const [ref, isCut] = useLabelOverflow(text)
  return (
    <span
      {...mergeUiProps(rest, 'chat.item-title')}
      ref={ref}
      dir="auto"
      title={title ?? (isCut ? text : undefined)}
      className={cn('min-w-0 flex-1 truncate', selected && 'font-medium text-foreground', className)}
    >
      {children}
    </span>
  )
}

/** What can be done with a row: seen with the pointer on it or the keyboard in it, in room that is kept. */
export function ItemActions({
  active = false,
  className,
  ...rest
}: ComponentProps<'div'> & { active?: boolean }) {
  return (
    <div
      {...mergeUiProps(rest, 'chat.item-actions')}
      data-resource-list-item-actions="true"
      data-active={flag(active)}
      // A press here starts no drag of the row, and doesn't open it: that would close the menu again.
      data-no-dnd="true"
      onClick={(event) => event.stopPropagation()}
      className={cn(
        // Invisible, so that the Tab key doesn't stop at those of all rows.
        'invisible absolute right-1 flex shrink-0 items-center gap-0.5 group-focus-within/item:visible group-hover/item:visible',
        'has-[[data-state=open]]:visible data-active:visible',
        className,
      )}
    />
  )
}
