import type { TabRecord } from '@shared/data/cache'
import { PanelLeftIcon, PlusIcon, SearchIcon } from 'lucide-react'
import { type KeyboardEvent, useEffect, useRef, useState } from 'react'
import { createPortal } from 'react-dom'
import { useTranslation } from 'react-i18next'

import { CommandTooltip, useResolvedCommand } from '@renderer/command'
import { Button, isDeleteKey, Tooltip, walkByArrows } from '@renderer/components/kit'
import { usePersistCache } from '@renderer/hooks/useCache'

import { SIDEBAR_WIDTH } from '../sidebar/useSidebarResize'
import { TabIcon } from '../tabs/TabIcon'
import { LAUNCHPAD_ROUTE_PATH } from '../tabs/tabList'
import { useTabs } from '../tabs/TabsProvider'
import { computeThawedTabWidth, THAW_MS } from './stripWidth'
import { NormalTabButton, PinnedTabButton } from './TabButton'
import { getTabCapabilities } from './tabCapabilities'
import { type TabMenuActions, TabRightClickMenu } from './TabRightClickMenu'
import { useTabDrag } from './useTabDrag'
import { useTabKeys } from './useTabKeys'

/** The tabs of the window, the way to a new one, and the search. */
export function AppShellTabBar() {
  const { t } = useTranslation()
  const tabs = useTabs()
  const { pinnedTabs, normalTabs, activeTabId, setActiveTab, closeTabs, detachTab, setTabPinned, moveTab } =
    tabs
  const strip = useRef<HTMLDivElement>(null)
  const [elements] = useState(() => new Map<string, HTMLElement>())
  const { frozenWidth, freeze, thaw } = useFrozenWidth(strip, () =>
    normalTabs.flatMap(({ id }) => elements.get(id) ?? []),
  )
  const { dragOf, pulledOut } = useTabDrag({
    findElement: (id) => elements.get(id),
    onMove: moveTab,
    onDetach: detachTab,
  })
  useTabKeys()
  useEffect(() => {
    // It hears of the width at once, and when the window gets narrower.
    const watcher = new ResizeObserver(() =>
      elements.get(activeTabId)?.scrollIntoView({ block: 'nearest', inline: 'nearest' }),
    )
    watcher.observe(strip.current!)
    return () => watcher.disconnect()
  }, [elements, activeTabId])

  const drawnTabs = [...pinnedTabs, ...normalTabs]

  const close = (tab: TabRecord) => {
    freeze(elements.get(tab.id))
    closeTabs([tab.id])
  }
  const stripContext = {
    canDetach: detachTab !== undefined,
    pinnedCount: pinnedTabs.length,
    normalCount: normalTabs.length,
  }
  const draw = (tab: TabRecord, index: number) => {
    const isPinned = Boolean(tab.isPinned)
    const group = isPinned ? pinnedTabs : normalTabs
    const capabilities = getTabCapabilities(tab, {
      ...stripContext,
      ...(!isPinned && { normalIndex: index }),
    })
    const actions: TabMenuActions = {
      onMoveToFirst: () => moveTab(tab.id, 0),
      onTogglePin: () => setTabPinned(tab.id, !isPinned),
      onDetach: () => detachTab?.(tab.id),
      onClose: () => closeTabs([tab.id]),
      onCloseOthers: () => closeTabs(idsOf(normalTabs.filter((other) => other !== tab)), tab.id),
      onCloseToRight: () => closeTabs(idsOf(normalTabs.slice(isPinned ? 0 : index + 1)), tab.id),
    }
    const canDrag = capabilities.reorder || capabilities.detach
    const button = {
      tab,
      isActive: tab.id === activeTabId,
      onSelect: () => setActiveTab(tab.id),
      drag: dragOf(tab.id, canDrag ? idsOf(group) : undefined),
      tabRef: (element: HTMLElement | null) => {
        if (element) elements.set(tab.id, element)
        else elements.delete(tab.id)
      },
      onKeyDown: (event: KeyboardEvent) => {
        if (isDeleteKey(event)) closeTabs([tab.id])
      },
    }
    return (
      <TabRightClickMenu key={tab.id} isPinned={isPinned} capabilities={capabilities} {...actions}>
        {isPinned ? (
          <PinnedTabButton {...button} />
        ) : (
          <NormalTabButton {...button} width={frozenWidth} onClose={() => close(tab)} />
        )}
      </TabRightClickMenu>
    )
  }

  return (
    <header
      data-ui="app.tab-bar"
      className="flex h-(--navbar-height) shrink-0 items-center gap-2 pr-2 select-none"
    >
      <ShowSidebarButton />
      <div
        ref={strip}
        // High enough for the frames of tabs that the keyboard has reached.
        className="isolate -my-1 flex min-w-0 flex-1 items-center gap-1 scroll-pr-10 overflow-x-auto p-1 [scrollbar-width:none]"
        onKeyDown={(event) => walkByArrows(event, '[role=tab]', ['ArrowLeft', 'ArrowRight'])}
        onMouseLeave={thaw}
        onWheel={({ deltaY, currentTarget }) => void (currentTarget.scrollLeft += deltaY)}
      >
        <div role="tablist" aria-label={t('tab.list')} className="contents">
          {pinnedTabs.map(draw)}
          {normalTabs.map(draw)}
        </div>
        {/* It stays in view, over the end of a row that is longer than its room. */}
        <span className="sticky -right-1 z-10 flex shrink-0 rounded-full bg-sidebar shadow-[0_0_0_4px_var(--sidebar)]">
          <Tooltip content={t('tab.new')} placement="bottom" delay={600}>
            <Button
              data-launchpad-button
              variant="ghost"
              size="icon-sm"
              aria-label={t('tab.new')}
              className="rounded-full"
              onClick={() => tabs.openTab(LAUNCHPAD_ROUTE_PATH)}
            >
              <PlusIcon aria-hidden size={16} strokeWidth={1.6} />
            </Button>
          </Tooltip>
        </span>
      </div>
      <SearchButton />
      {pulledOut && <PulledOutTab tab={drawnTabs.find(({ id }) => id === pulledOut.id)} {...pulledOut} />}
    </header>
  )
}

const idsOf = (tabs: readonly TabRecord[]) => tabs.map(({ id }) => id)

interface PulledOutTabProps {
  tab: TabRecord | undefined
  x: number
  y: number
}

/** Hangs at the pointer, and at the edge of the window where the pointer has left it: nothing can be drawn outside. */
function PulledOutTab({ tab, x, y }: PulledOutTabProps) {
  const { t } = useTranslation()
  if (!tab) return null
  const left = Math.min(Math.max(x - 24, 8), innerWidth - 224)
  const top = Math.min(Math.max(y - 16, 8), innerHeight - 60)
  return createPortal(
    <div
      aria-hidden
      className="pointer-events-none fixed top-0 left-0 z-1000 flex w-54 items-center gap-2.5 rounded-xl border bg-popover px-3 py-2 text-sm shadow-lg"
      style={{ transform: `translate(${left}px, ${top}px)` }}
    >
      <TabIcon tab={tab} size={16} />
      <span className="min-w-0">
        <span dir="auto" className="block truncate">
          {tab.title}
        </span>
        <span className="block truncate text-xs text-muted-foreground">{t('tab.open_in_new_window')}</span>
      </span>
    </div>,
    document.body,
  )
}

function SearchButton() {
  const { label, enabled, execute } = useResolvedCommand('app.search')
  if (!enabled) return null
  return (
    <CommandTooltip command="app.search" placement="bottom">
      <Button variant="ghost" size="icon-navbar" aria-label={label} onClick={execute}>
        <SearchIcon aria-hidden size={16} strokeWidth={1.6} />
      </Button>
    </CommandTooltip>
  )
}

/** The way back for a sidebar that was pushed out of the window. */
function ShowSidebarButton() {
  const { t } = useTranslation()
  const { execute } = useResolvedCommand('app.sidebar.toggle')
  const [width] = usePersistCache('ui.sidebar.width')
  if (width !== SIDEBAR_WIDTH.hidden) return null
  return (
    <CommandTooltip command="app.sidebar.toggle" label={t('navbar.show_sidebar')} placement="bottom-start">
      <Button
        variant="ghost"
        size="icon-navbar"
        aria-label={t('navbar.show_sidebar')}
        className="ml-2"
        onClick={execute}
      >
        <PanelLeftIcon aria-hidden size={16} strokeWidth={1.6} />
      </Button>
    </CommandTooltip>
  )
}

/** Keeps the widths while tabs are closed one after the other, so that the next one comes under the pointer. */
function useFrozenWidth(strip: { current: HTMLElement | null }, findTabs: () => readonly Element[]) {
  const [frozenWidth, setFrozenWidth] = useState<number>()
  const timer = useRef<number>(undefined)
  useEffect(() => () => clearTimeout(timer.current), [])
  return {
    frozenWidth,
    freeze(tab: Element | undefined) {
      if (tab?.matches(':hover')) setFrozenWidth((width) => width ?? tab.getBoundingClientRect().width)
    },
    thaw() {
      if (frozenWidth === undefined) return
      clearTimeout(timer.current)
      const target = strip.current ? computeThawedTabWidth(strip.current, findTabs()) : undefined
      setFrozenWidth(target)
      if (target !== undefined) {
        timer.current = window.setTimeout(() => setFrozenWidth(undefined), THAW_MS)
      }
    },
  }
}
