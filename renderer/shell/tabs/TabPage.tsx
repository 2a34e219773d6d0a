import { Outlet } from '@tanstack/react-router'
import {
  Activity,
  createContext,
  type ReactNode,
  use,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'

import { DialogPortalContainerProvider, PortalContainerProvider, say } from '@renderer/components/kit'
import { ResourceEditDialogEventHost } from '@renderer/components/assistants/dialogs'
import { EVENT_NAMES, EventEmitter } from '@renderer/services/EventEmitter'

import { useCurrentTabId, useTabActions } from './TabsProvider'

/** Whether the tab of a router is the active one. */
export const ShownContext = createContext(true)

const COMPOSER_TEXT = '[data-composer-primary-layer][data-composer-active-layer] [contenteditable=true]'

const PAGE_START = '[data-slot=page-start]'

/**
 * What every tab draws. A hidden one keeps its state and costs nothing: its effects stop. `Activity` stands inside
 * the router, since a router that is hidden itself doesn't follow its history.
 */
export function TabPage() {
  return (
    <Activity mode={use(ShownContext) ? 'visible' : 'hidden'}>
      <TabFrame>
        <Outlet />
      </TabFrame>
    </Activity>
  )
}

/** Menus and dialogs lie in the tab, over its page, so that they hide with it. */
function TabFrame({ children }: { children: ReactNode }) {
  const [root, setRoot] = useState<HTMLElement | null>(null)
  const [page, setPage] = useState<HTMLElement | null>(null)
  const [layers, setLayers] = useState<HTMLElement | null>(null)
  const lastFocus = useRef<HTMLElement>(null)
  const focusToRestore = useRef<HTMLElement>(null)
  const frame = useRef<HTMLDivElement>(null)
  const tabs = useTabActions()
  const tabId = useCurrentTabId()
  const tabTitle = useEffectEvent(() => tabs?.findTab(tabId)?.title ?? '')

  useLayoutEffect(() => {
    // Before a dialog that is shown again gives the focus to its first field.
    focusToRestore.current = lastFocus.current
    // What has opened once must not do so at each return. What follows the scrolling of a list isn't over, though.
    for (const animation of root?.getAnimations({ subtree: true }) ?? []) {
      const isOfTime = animation.timeline === document.timeline
      if (isOfTime && animation.effect?.getComputedTiming().endTime !== Infinity) animation.finish()
    }
  }, [root])
  useEffect(() => {
    const target = focusToRestore.current
    const { activeElement } = document
    // Who goes through the tab bar by keyboard stays there.
    if (activeElement?.matches('[role=tab]:focus-visible')) return
    if (target?.isConnected) {
      const isSilent = comesFromPage()
      target.focus({ preventScroll: true })
      if (isSilent) say(tabTitle())
    }
    // A page without a field for it takes the keyboard along, and says where that is.
    else if (!frame.current!.contains(activeElement)) beginAt(frame.current!, tabTitle())
  }, [])
  useEffect(
    () =>
      EventEmitter.on(EVENT_NAMES.ENTER_PAGE, () => {
        // Who left by Tab was last at a button behind the text.
        const text = frame.current!.querySelector<HTMLElement>(COMPOSER_TEXT)
        const goal = text ?? lastFocus.current
        if (goal?.isConnected) goal.focus({ preventScroll: true })
        else beginAt(frame.current!, tabTitle())
      }),
    [],
  )

  return (
    <div
      ref={(element) => {
        frame.current = element ?? frame.current
        keep(setRoot)(element)
      }}
      data-ui="app.tab"
      // Panels that are fixed keep to the tab.
      className="group/tab absolute inset-0 contain-layout data-see-through:pointer-events-none"
      onFocus={({ target }) => {
        if (!target.matches(PAGE_START)) lastFocus.current = target
      }}
    >
      <PortalContainerProvider container={layers}>
        <DialogPortalContainerProvider container={layers} page={page}>
          <div ref={keep(setPage)} data-slot="page" className="size-full">
            {/* Not the page itself: a screen reader goes to whatever is chosen within the element that has the focus. */}
            <span data-slot="page-start" tabIndex={-1} className="sr-only" />
            {children}
          </div>
          <ResourceEditDialogEventHost />
        </DialogPortalContainerProvider>
      </PortalContainerProvider>
      <div ref={keep(setLayers)} className="group-data-see-through/tab:pointer-events-auto" />
    </div>
  )
}

/** From a page that goes, screen readers go on to the next one by themselves, and are silent about the keyboard's place there. */
function comesFromPage(): boolean {
  const { activeElement } = document
  return activeElement === document.body || Boolean(activeElement?.closest('[data-ui="app.tab"]'))
}

function beginAt(frame: HTMLElement, title: string): void {
  const start = frame.querySelector<HTMLElement>(PAGE_START)!
  const isSilent = comesFromPage()
  start.ariaLabel = isSilent ? null : title
  start.focus({ preventScroll: true })
  if (isSilent) say(title)
}

/**
 * The ref of a page that leaves room for what lies behind the tabs: that is pressed through the tab, whose menus and dialogs
 * still lie above. The tab is told, since a `:has()` would search all of it whenever anything in it changes.
 */
export function seeThrough(page: HTMLElement | null): () => void {
  const tab = page?.closest('[data-ui="app.tab"]')
  tab?.setAttribute('data-see-through', '')
  return () => tab?.removeAttribute('data-see-through')
}

/** A hidden tab takes its refs back; followed, an open dialog would be built anew. */
const keep = (set: (element: HTMLElement) => void) => (element: HTMLElement | null) => {
  if (element) set(element)
}
