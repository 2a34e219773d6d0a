import type { KeyboardEvent, MouseEvent, ReactElement } from 'react'

import { CommandContextMenu, type CommandMenuExtraItem } from '@renderer/command'
import { Button, cn, MenuItem, type SortableProps, Tooltip } from '@renderer/components/kit'

import { ActiveIndicator } from './badges'
import type { SidebarActiveState, SidebarEntry } from './entries'
import { SidebarSortableList } from './SidebarSortableList'

const TOOLTIP_DELAY_MS = 500

interface EntryListProps {
  entries: readonly SidebarEntry[]
  active: SidebarActiveState
  onReorder?: SortableProps<SidebarEntry>['onSortEnd']
  onContextMenuOpenChange?: (open: boolean) => void
}

/** The narrow sidebar: glyphs alone. */
export function IconList({ entries, active, onReorder, onContextMenuOpenChange }: EntryListProps) {
  return (
    <SidebarSortableList
      items={entries}
      itemKey={keyOf}
      onReorder={onReorder}
      className="flex flex-col items-center gap-1 [@media(max-height:480px)]:gap-0"
    >
      {(entry, guardClick) => {
        const isActive = entry.isActive(active)
        return (
          <SidebarTooltip label={entry.label}>
            <EntryContextMenu items={entry.contextMenuItems} onOpenChange={onContextMenuOpenChange}>
              <Button
                variant="ghost"
                aria-label={entry.label}
                aria-current={isActive ? 'page' : undefined}
                tabIndex={entry === findTabStop(entries, active) ? 0 : -1}
                className={cn(
                  'relative size-9 rounded-full p-0 text-muted-foreground',
                  isActive &&
                    'bg-(--sidebar-active-bg) text-foreground shadow-xs hover:bg-(--sidebar-active-bg)',
                )}
                onClick={guardClick(entry.key, (event: MouseEvent) => entry.onOpen(wantsNewTab(event)))}
                onAuxClick={(event) => event.button === 1 && entry.onOpen(true)}
                onKeyDown={moveByKey(entries, entry, onReorder)}
              >
                {entry.renderIcon(18, 'lg')}
                {isActive && <ActiveIndicator className="rounded-full" />}
              </Button>
            </EntryContextMenu>
          </SidebarTooltip>
        )
      }}
    </SidebarSortableList>
  )
}

/** The wide sidebar: glyphs with their names. */
export function FullList({ entries, active, onReorder, onContextMenuOpenChange }: EntryListProps) {
  return (
    <SidebarSortableList
      items={entries}
      itemKey={keyOf}
      onReorder={onReorder}
      className="flex flex-col gap-0.5"
    >
      {(entry, guardClick) => {
        const isActive = entry.isActive(active)
        return (
          <div className="relative">
            <EntryContextMenu items={entry.contextMenuItems} onOpenChange={onContextMenuOpenChange}>
              <MenuItem
                icon={entry.renderIcon(16, 'md')}
                label={entry.label}
                title={entry.label}
                active={isActive}
                aria-current={isActive ? 'page' : undefined}
                tabIndex={entry === findTabStop(entries, active) ? 0 : -1}
                className="data-[active=true]:bg-(--sidebar-active-bg)"
                onClick={guardClick(entry.key, (event: MouseEvent) => entry.onOpen(wantsNewTab(event)))}
                onAuxClick={(event) => event.button === 1 && entry.onOpen(true)}
                onKeyDown={moveByKey(entries, entry, onReorder)}
              />
            </EntryContextMenu>
            {isActive && <ActiveIndicator className="rounded-md" />}
          </div>
        )
      }}
    </SidebarSortableList>
  )
}

const keyOf = ({ key }: SidebarEntry) => key

/** The arrow keys lead to the others. */
const findTabStop = (entries: readonly SidebarEntry[], active: SidebarActiveState) =>
  entries.find((entry) => entry.isActive(active)) ?? entries[0]

/** As links do. */
const wantsNewTab = ({ ctrlKey, metaKey }: MouseEvent): boolean => ctrlKey || metaKey

function moveByKey(
  entries: readonly SidebarEntry[],
  entry: SidebarEntry,
  onReorder: EntryListProps['onReorder'],
) {
  return (event: KeyboardEvent) => {
    const step = { ArrowUp: -1, ArrowDown: 1 }[event.key]
    if (!step || !event.altKey || !onReorder) return
    event.preventDefault()
    const oldIndex = entries.indexOf(entry)
    if (entries[oldIndex + step]) onReorder({ oldIndex, newIndex: oldIndex + step })
  }
}

export function SidebarTooltip({ label, children }: { label: string; children: ReactElement }) {
  return (
    <Tooltip content={label} placement="right" delay={TOOLTIP_DELAY_MS}>
      {children}
    </Tooltip>
  )
}

interface EntryContextMenuProps {
  items: readonly CommandMenuExtraItem[]
  onOpenChange?: (open: boolean) => void
  children: ReactElement<{ 'data-ui'?: string }>
}

function EntryContextMenu({ items, onOpenChange, children }: EntryContextMenuProps) {
  if (items.length === 0) return children
  return (
    <CommandContextMenu location="webcontents.context" extraItems={items} onOpenChange={onOpenChange}>
      {children}
    </CommandContextMenu>
  )
}
