import type { TabRecord } from '@shared/data/cache'
import { XIcon } from 'lucide-react'
import type { CSSProperties, KeyboardEvent } from 'react'
import { useTranslation } from 'react-i18next'

import { cn, Tooltip } from '@renderer/components/kit'

import { TabIcon } from '../tabs/TabIcon'
import { TabQuestion } from './TabQuestion'
import type { TabDragState } from './useTabDrag'

interface TabButtonProps {
  tab: TabRecord
  isActive: boolean
  onSelect: () => void
  drag: TabDragState
  tabRef: (element: HTMLElement | null) => void
  onKeyDown?: (event: KeyboardEvent) => void
}

const look = (isActive: boolean) =>
  cn(
    'window-no-drag relative flex h-8 items-center rounded-full text-sm select-none',
    isActive
      ? 'bg-(--sidebar-active-bg) text-foreground shadow-xs'
      : 'text-muted-foreground hover:bg-sidebar-accent/60 group-data-menu-open/menu:bg-sidebar-accent/60',
  )

const placeOf = ({ translateX, isDragging, isGhost, noTransition }: TabDragState): CSSProperties => ({
  transform: translateX ? `translateX(${translateX}px)` : undefined,
  transition: isDragging || noTransition ? 'none' : 'transform 200ms ease',
  zIndex: isDragging ? 50 : undefined,
  opacity: isGhost ? 0.3 : undefined,
})

const tabRole = ({ id }: TabRecord, isActive: boolean) =>
  ({
    role: 'tab',
    'aria-selected': isActive,
    tabIndex: isActive ? 0 : -1,
    'data-tab-id': id,
    'aria-keyshortcuts': 'Delete',
  }) as const

/** A pinned tab: its glyph alone. */
export function PinnedTabButton({ tab, isActive, onSelect, drag, tabRef, onKeyDown }: TabButtonProps) {
  return (
    <Tooltip content={tab.title} placement="bottom" delay={600}>
      <button
        ref={tabRef}
        type="button"
        data-ui="app.pinned-tab-button.action.select"
        {...tabRole(tab, isActive)}
        aria-label={tab.title}
        className={cn(look(isActive), 'w-8 shrink-0 justify-center')}
        style={placeOf(drag)}
        onPointerDown={drag.onPointerDown}
        onClick={onSelect}
        onKeyDown={onKeyDown}
      >
        <TabIcon tab={tab} size={14} />
        {!isActive && <TabQuestion url={tab.url} className="absolute top-1 right-1" />}
      </button>
    </Tooltip>
  )
}

interface NormalTabButtonProps extends TabButtonProps {
  onClose: () => void
  /** Pixels, while closing must not move the next tab away from the pointer. */
  width: number | undefined
}

export function NormalTabButton(props: NormalTabButtonProps) {
  const { tab, isActive, onSelect, drag, tabRef, onKeyDown, onClose, width } = props
  const { t } = useTranslation()
  return (
    <div
      ref={tabRef}
      className={cn(look(isActive), 'group/tab @container w-40 min-w-24', width !== undefined && 'shrink-0')}
      style={{ ...placeOf(drag), ...(width !== undefined && { width, transition: 'width 200ms ease' }) }}
      onPointerDown={drag.onPointerDown}
      onAuxClick={(event) => event.button === 1 && onClose()}
    >
      <button
        type="button"
        data-ui="app.tab-button.action.select"
        {...tabRole(tab, isActive)}
        title={tab.title}
        className="flex h-full min-w-0 flex-1 items-center gap-2 rounded-full pr-1 pl-3 text-left"
        onClick={onSelect}
        onKeyDown={onKeyDown}
      >
        <TabIcon tab={tab} size={16} />
        {/* The name has all the room, and fades where the pointer brings the button that closes. */}
        <span className="flex min-w-0 flex-1 items-center gap-2 @min-[6rem]:group-[:is(:hover,:focus-within)]/tab:mask-[linear-gradient(to_left,transparent_14px,black_30px)]">
          <span dir="auto" className="min-w-0 flex-1 truncate">
            {tab.title}
          </span>
          {!isActive && <TabQuestion url={tab.url} />}
        </span>
      </button>
      <button
        type="button"
        data-ui="app.tab-button.action.close"
        title={t('tab.close')}
        // For the mouse alone: Delete closes the tab that has the focus, and a row of tabs may hold nothing else.
        aria-hidden
        tabIndex={-1}
        // In a narrow tab the name needs the room more.
        className="absolute right-1.5 hidden size-5 items-center justify-center rounded-full text-icon opacity-0 transition-opacity @min-[6rem]:flex group-focus-within/tab:opacity-100 group-hover/tab:opacity-100 hover:bg-accent hover:text-foreground"
        onPointerDown={(event) => event.stopPropagation()}
        onClick={onClose}
      >
        <XIcon aria-hidden size={14} strokeWidth={1.6} />
      </button>
    </div>
  )
}
