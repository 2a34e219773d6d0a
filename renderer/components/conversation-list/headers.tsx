import { ChevronRightIcon, SquareMinusIcon } from 'lucide-react'
import { type ComponentProps, isValidElement, type MouseEvent, type ReactNode } from 'react'
import type { CommandId } from '@shared/command'

import { CommandHint } from '@renderer/command'

import { Button, type ButtonProps, cn, mergeUiProps, SearchInput, Tooltip } from '../kit'
import {
  useResourceListActions,
  useResourceListControls,
  useResourceListGroupState,
  useResourceListInternals,
  useResourceListMeta,
  useResourceListView,
} from './context'
import type { ResourceGroup, ResourceSection, VirtualFooter } from './derive'

const TOOLTIP_DELAY = 500

// ---- above the list -------------------------------------------------------------------------------------------

/** The column that a list fills. */
export function Frame({ className, ...rest }: ComponentProps<'div'>) {
  const { variant } = useResourceListMeta()
  return (
    <div
      {...mergeUiProps(rest, 'chat.frame')}
      data-resource-list-variant={variant}
      className={cn('flex size-full min-h-0 flex-col', className)}
    />
  )
}

interface HeaderProps extends Omit<ComponentProps<'div'>, 'title'> {
  title?: ReactNode
  count?: ReactNode
  icon?: ReactNode
  actions?: ReactNode
}

export function Header({ title, count, icon, actions, className, children, ...rest }: HeaderProps) {
  return (
    <div {...mergeUiProps(rest, 'chat.header')} className={cn('shrink-0', className)}>
      {(title || actions) && (
        <div className="flex h-(--navbar-height) items-center gap-2 pr-2 pl-4">
          {icon}
          <span className="min-w-0 truncate text-sm font-semibold">{title}</span>
          {count !== undefined && <span className="text-xs text-muted-foreground">{count}</span>}
          <span className="ml-auto flex items-center gap-0.5">{actions}</span>
        </div>
      )}
      {children}
    </div>
  )
}

interface HeaderItemProps extends Omit<ButtonProps, 'ref'> {
  icon?: ReactNode
  label: ReactNode
  command?: CommandId
  actions?: ReactNode
}

/** A place or an action above the rows, looking like one of them. */
export function HeaderItem({ icon, label, command, actions, className, ...rest }: HeaderItemProps) {
  return (
    <div className="flex items-center">
      <Button
        variant="ghost"
        size="sm"
        {...mergeUiProps(rest, 'chat.header-item')}
        className={cn('group min-w-0 flex-1 justify-start gap-2 px-2 font-normal', className)}
      >
        {icon}
        <span className="min-w-0 flex-1 truncate text-left">{label}</span>
        {command && <CommandHint command={command} />}
      </Button>
      {actions}
    </div>
  )
}

export const HeaderActionButton = (props: ButtonProps) => (
  <Button variant="ghost" size="icon-navbar" {...props} />
)

/** For headers of groups and for rows. */
export const GroupHeaderActionButton = ({ className, ...rest }: ButtonProps) => (
  <Button
    variant="ghost"
    {...rest}
    className={cn('size-6 rounded-md p-0 text-icon hover:text-foreground [&_svg]:size-3.5', className)}
  />
)

/** Down leads to what it has found, and Enter opens the first of it. */
export function Search({
  className,
  onKeyDown,
  ...rest
}: Omit<ComponentProps<typeof SearchInput>, 'value' | 'onValueChange'>) {
  const { query } = useResourceListControls()
  const { setQuery, focusItem, selectItem } = useResourceListActions()
  const { virtualGroups } = useResourceListView()
  const { getItemId } = useResourceListInternals()
  return (
    <SearchInput
      {...mergeUiProps(rest, 'chat.search')}
      size="sm"
      isPlain
      value={query}
      className={cn('min-w-0 flex-1', className)}
      onValueChange={setQuery}
      onKeyDown={(event) => {
        onKeyDown?.(event)
        const go = { ArrowDown: focusItem, Enter: query.trim() ? selectItem : undefined }[event.key]
        const first = virtualGroups.find(({ items }) => items.length > 0)?.items[0]
        if (!go || !first || event.defaultPrevented || event.nativeEvent.isComposing) return
        event.preventDefault()
        go(getItemId(first.item))
      }}
    />
  )
}

export function FilterBar({ className, ...rest }: ComponentProps<'div'>) {
  const { filterOptions, sortOptions } = useResourceListMeta()
  const { filters, sort } = useResourceListControls()
  const { toggleFilter, setSort } = useResourceListActions()
  if (!filterOptions.length && !sortOptions.length) return null
  const chip = (id: string, label: ReactNode, isActive: boolean, onClick: () => void) => (
    <Button
      key={id}
      size="xs"
      variant={isActive ? 'secondary' : 'ghost'}
      data-active={isActive ? '' : undefined}
      aria-pressed={isActive}
      onClick={onClick}
    >
      {label}
    </Button>
  )
  return (
    <div {...mergeUiProps(rest, 'chat.filter-bar')} className={cn('flex flex-wrap gap-1 px-2', className)}>
      {filterOptions.map(({ id, label }) => chip(id, label, filters.includes(id), () => toggleFilter(id)))}
      {sortOptions.map(({ id, label }) =>
        chip(id, label, sort === id, () => setSort(sort === id ? null : id)),
      )}
    </div>
  )
}

// ---- between the rows -----------------------------------------------------------------------------------------

interface CollapsibleHeaderProps extends ComponentProps<'div'> {
  group: ResourceGroup
  icon?: ReactNode
  action?: ReactNode
}

/** The name has the whole line until the pointer or the keyboard comes. */
const AWAY_AT_REST = 'group-[:not(:hover,:focus-within,:has([data-state=open]))]/header:hidden'

function CollapsibleHeader({ group, icon, action, className, ...rest }: CollapsibleHeaderProps) {
  const { collapsed } = useResourceListGroupState(group.id)
  const { toggleGroup } = useResourceListActions()
  const isAlwaysVisible =
    isValidElement<{ alwaysVisible?: boolean }>(action) && action.props.alwaysVisible === true
  const toggle = () => toggleGroup(group.id)
  return (
    <div
      {...rest}
      role="treeitem"
      aria-label={group.label}
      aria-level={1}
      aria-expanded={!collapsed}
      tabIndex={-1}
      data-group-header=""
      className={cn(
        'group/header flex h-[38px] items-center rounded-md pt-1.5 pr-1 pl-2 text-xs text-muted-foreground -outline-offset-2',
        className,
      )}
      onContextMenu={openMenuOf}
      onKeyDown={(event) => {
        if (event.target !== event.currentTarget) return
        const isMeant = { Enter: true, ' ': true, ArrowLeft: !collapsed, ArrowRight: collapsed }[event.key]
        if (!isMeant) return
        event.preventDefault()
        toggle()
      }}
    >
      <button
        type="button"
        tabIndex={-1}
        aria-expanded={!collapsed}
        className="flex h-full min-w-0 flex-1 items-center gap-1.5 rounded-md text-left -outline-offset-2"
        onClick={toggle}
      >
        {icon}
        <span className="min-w-0 truncate" title={group.label}>
          {group.label}
        </span>
        <ChevronRightIcon
          aria-hidden
          size={14}
          className={cn(
            'shrink-0 transition-transform duration-150',
            AWAY_AT_REST,
            !collapsed && 'rotate-90',
          )}
        />
      </button>
      {action && (
        <span
          data-no-dnd="true"
          className={cn('flex shrink-0 items-center', !isAlwaysVisible && AWAY_AT_REST)}
        >
          {action}
        </span>
      )}
    </div>
  )
}

/** A right click opens what stands behind the button "More", as it does on a row. */
function openMenuOf(event: MouseEvent<HTMLElement>): void {
  const button = event.currentTarget.querySelector('[aria-haspopup=menu]')
  if (!button) return
  event.preventDefault()
  event.stopPropagation()
  // The press of a mouse would open it, too, but only where that is the real one.
  button.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true }))
}

export function SectionHeader({ section }: { section: ResourceSection }) {
  const { getSectionHeaderAction } = useResourceListMeta()
  if (!section.label) return null
  return (
    <CollapsibleHeader
      data-ui="chat.section-header"
      group={section}
      action={getSectionHeaderAction?.(section)}
      className="font-medium"
    />
  )
}

export function GroupHeader({ group }: { group: ResourceGroup }) {
  const { getGroupHeaderIcon, getGroupHeaderAction } = useResourceListMeta()
  if (!group.label) return null
  return (
    <CollapsibleHeader
      data-ui="chat.group-header"
      group={group}
      icon={getGroupHeaderIcon?.(group)}
      action={getGroupHeaderAction?.(group)}
    />
  )
}

/** Shows the rest of a group, or its beginning alone again. */
export function GroupShowMore({ footer: { groupId } }: { footer: VirtualFooter }) {
  const { groupCollapseLabel, groupShowMoreLabel } = useResourceListMeta()
  const { collapseGroupItems, showMoreInGroup } = useResourceListActions()
  const { canCollapseToDefault } = useResourceListGroupState(groupId)
  const label = canCollapseToDefault ? groupCollapseLabel : groupShowMoreLabel
  if (!label) return null
  return (
    <div role="treeitem">
      <button
        type="button"
        data-ui="chat.group-show-more"
        className="flex h-8 w-full items-center rounded-md px-2 text-xs text-muted-foreground hover:text-foreground"
        onClick={() => (canCollapseToDefault ? collapseGroupItems(groupId) : showMoreInGroup(groupId))}
      >
        {label}
      </button>
    </div>
  )
}

// ---- folding sections -----------------------------------------------------------------------------------------

interface SectionCollapseActionButtonProps extends Omit<ButtonProps, 'onClick'> {
  sectionId: string
  label: string
  /** For the header that it stands in. */
  alwaysVisible?: boolean
  onClick?: (event: MouseEvent<HTMLButtonElement>) => void
}

/** Folds all groups of a section. */
export function SectionCollapseActionButton({
  sectionId,
  label,
  alwaysVisible = false,
  disabled,
  onClick,
  ...rest
}: SectionCollapseActionButtonProps) {
  const expandedIds = useExpandedGroupIds([sectionId])
  const { collapseGroups } = useResourceListActions()
  return (
    <Tooltip content={label} delay={TOOLTIP_DELAY}>
      <GroupHeaderActionButton
        aria-label={label}
        data-always-visible={alwaysVisible}
        {...rest}
        disabled={disabled || !expandedIds.length}
        onClick={(event) => {
          event.stopPropagation()
          onClick?.(event)
          if (!event.defaultPrevented) collapseGroups(expandedIds)
        }}
      >
        <SquareMinusIcon aria-hidden />
      </GroupHeaderActionButton>
    </Tooltip>
  )
}

export function useSectionGroupIds(sectionIds: readonly string[]): { id: string; collapsed: boolean }[] {
  const { sections } = useResourceListView()
  return sections
    .filter(({ section }) => sectionIds.includes(section.id))
    .flatMap(({ groups }) => groups)
    .map(({ group, collapsed }) => ({ id: group.id, collapsed }))
}

export const useExpandedGroupIds = (sectionIds: readonly string[]): string[] =>
  useSectionGroupIds(sectionIds)
    .filter(({ collapsed }) => !collapsed)
    .map(({ id }) => id)
