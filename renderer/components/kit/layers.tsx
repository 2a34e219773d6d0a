import { createContext, type ReactNode, useContext, useEffect, useMemo } from 'react'

import { isTabPressed } from './keyboardPlace'
import { isLinux } from './platform'

/** The z-index of each kind of layer in a window's page, lowest first. */
export const layers = {
  /** The wrapper of a tooltip's trigger, inside its parent. */
  tooltipTrigger: 10,
  menu: 50,
  /** Dialogs, side panels, popovers, hover cards and the lists of selects and comboboxes. */
  overlay: 80,
  popup: 90,
  tooltip: 100,
  imagePreview: 100,
  /** An item that is being dragged, inside its list. */
  dragged: 999,
  globalSearch: 1001,
  toast: 10_000,
} as const

const LayerContext = createContext(0)

/**
 * The z-index of a floating panel: its own, or that of the panel it was opened from when that one is higher. A menu
 * opened in a dialog would be hidden behind it otherwise.
 */
export function useLayer(own: number): number {
  return Math.max(own, useContext(LayerContext))
}

interface LayerScopeProps {
  level: number
  children: ReactNode
}

/** Passes the z-index of a floating panel to everything that is opened from inside it. */
export function LayerScope({ level, children }: LayerScopeProps) {
  return <LayerContext value={level}>{children}</LayerContext>
}

const openDialogLayers = new Set<{ level: number; isInTab: boolean }>()

/** Registers an open dialog with its z-index while the caller is mounted. */
export function useOpenDialogLayer(level: number, isInTab: boolean): void {
  useEffect(() => {
    const entry = { level, isInTab }
    openDialogLayers.add(entry)
    return () => void openDialogLayers.delete(entry)
  }, [level, isInTab])
}

/** Whether an open dialog blocks the visible page, or the whole window. */
export const isDialogOpen = (over: 'page' | 'window'): boolean =>
  [...openDialogLayers].some(({ isInTab }) => over === 'page' || !isInTab)

/** The z-index for a popup that must lie above every open dialog, wherever it was opened. */
export function layerAboveDialogs(own: number): number {
  return Math.max(own, ...[...openDialogLayers].map((entry) => entry.level))
}

interface PortalContainerProviderProps {
  container: HTMLElement | null
  children: ReactNode
}

interface DialogPlace {
  container: HTMLElement | null
  /** The page under the dialogs of a tab, which can't be used while one is open. */
  page?: HTMLElement | null
}

const PortalContainerContext = createContext<HTMLElement | null>(null)
const DialogPlaceContext = createContext<DialogPlace>({ container: null })

/** Sets the portal container of menus, lists, popovers and tooltips: the tab's root, or the panel of an open dialog. */
export function PortalContainerProvider({ container, children }: PortalContainerProviderProps) {
  return <PortalContainerContext value={container}>{children}</PortalContainerContext>
}

/**
 * Sets the portal container of dialogs: the tab's root, so that they are hidden together with the tab. They block only
 * its page; users can switch to other tabs while one is open.
 */
export function DialogPortalContainerProvider({
  container,
  page = null,
  children,
}: PortalContainerProviderProps & DialogPlace) {
  const place = useMemo(() => ({ container, page }), [container, page])
  return <DialogPlaceContext value={place}>{children}</DialogPlaceContext>
}

export function usePortalContainer(): HTMLElement | null {
  return useContext(PortalContainerContext)
}

export function useDialogPortalContainer(): HTMLElement | null {
  return useContext(DialogPlaceContext).container
}

/** The page of the tab that the caller is in; null outside tabs. */
export function useTabPageElement(): HTMLElement | null {
  return useContext(DialogPlaceContext).page ?? null
}

/** Makes a page inert while the caller, a dialog over it, is mounted. */
export function useInertPage(page: HTMLElement | null): void {
  useEffect(() => (page ? holdUp(page) : undefined), [page])
}

const dialogsOver = new WeakMap<HTMLElement, number>()
/** Delay before a page is hidden from screen readers: they announce a new focus only while they know the last one. */
const HEARD_MS = 500

/**
 * Whether screen readers still see the page under a dialog. Orca, on Linux, takes what was hidden for removed, even
 * when it is back: the arrow keys could no longer read the page after a dialog. So there the page is only kept from the
 * focus, and Orca stays in what is marked as modal.
 */
export const STAYS_HEARD = isLinux

/** Attribute that keeps Radix from hiding an element from screen readers, as it does around each open select list. */
export const HEARD_MARK: Record<string, string> = STAYS_HEARD ? { 'data-radix-aria-hidden-exclude': '' } : {}

/** Skips a blocked page on Tab: focuses the next control behind it, or the previous one before it on the way back. */
function goRound(page: HTMLElement, from: HTMLElement | null): boolean {
  const isBack = from && page.compareDocumentPosition(from) & Node.DOCUMENT_POSITION_FOLLOWING
  const side = isBack ? Node.DOCUMENT_POSITION_PRECEDING : Node.DOCUMENT_POSITION_FOLLOWING
  const controls = [...document.querySelectorAll<HTMLElement>(TAB_STOPS)].filter(
    (control) =>
      control.tabIndex >= 0 &&
      !page.contains(control) &&
      page.compareDocumentPosition(control) & side &&
      control.checkVisibility({ visibilityProperty: true }),
  )
  for (const control of isBack ? controls.toReversed() : controls) {
    control.focus()
    if (document.activeElement === control) return true
  }
  return false
}

const TAB_STOPS = 'button, input, textarea, select, [href], [tabindex], [contenteditable=true]'

function holdUp(page: HTMLElement): () => void {
  const count = (change: number) => {
    const dialogs = (dialogsOver.get(page) ?? 0) + change
    dialogsOver.set(page, dialogs)
    page.inert = dialogs > 0
  }
  /** Rejects the focus: a closing menu returns it to the page, but the dialog has it now, or will in a moment. */
  const refuse = (event: FocusEvent) => {
    event.stopPropagation()
    const before = event.relatedTarget as HTMLElement | null
    if (isTabPressed() && goRound(page, before)) return
    if (before?.closest('[data-slot=dialog-content]') && !page.contains(before)) before.focus()
    else (event.target as HTMLElement).blur()
  }
  page.addEventListener('focusin', refuse, { capture: true })
  let release = () => page.removeEventListener('focusin', refuse, { capture: true })
  if (STAYS_HEARD) return release
  const timer = setTimeout(() => {
    release()
    count(1)
    release = () => count(-1)
  }, HEARD_MS)
  return () => {
    clearTimeout(timer)
    release()
  }
}

/** Delays the hiding of the page around a window's dialog, too: Radix hides it from screen readers at once. */
export function useLateHiding(isOverWindow: boolean): void {
  useEffect(() => {
    if (!isOverWindow) return
    // Dialogs that fade out stay hidden, since nobody returns to them.
    const hidden = document.querySelectorAll(`${HIDDEN}[aria-hidden=true]:not([data-state=closed])`)
    hidden.forEach((element) => element.removeAttribute('aria-hidden'))
    if (STAYS_HEARD) return
    const timer = setTimeout(() => {
      for (const element of hidden) if (element.matches(HIDDEN)) element.ariaHidden = 'true'
    }, HEARD_MS)
    return () => clearTimeout(timer)
  }, [isOverWindow])
}

/** Attribute of what Radix has hidden; it is removed when the dialog closes. */
const HIDDEN = '[data-aria-hidden=true]'
