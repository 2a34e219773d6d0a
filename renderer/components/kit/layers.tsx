import { createContext, type ReactNode, useContext, useEffect, useMemo } from 'react'

import { isTabPressed } from './keyboardPlace'
import { isLinux } from './platform'

/** The stacking levels of a window's page, lowest first. */
export const layers = {
  /** The wrapper of a tooltip's trigger, inside its parent. */
  tooltipTrigger: 10,
  menu: 50,
  /** Dialogs, side panels, popovers, hover cards and the lists of selects and comboboxes. */
  overlay: 80,
  popup: 90,
  tooltip: 100,
  imagePreview: 100,
  /** An item on its way to another place, inside its list. */
  dragged: 999,
  globalSearch: 1001,
  toast: 10_000,
} as const

const LayerContext = createContext(0)

/**
 * The level at which a floating panel stands: its own, or that of the panel it was opened from when that
 * one is higher. A menu opened in a dialog would hide behind it otherwise.
 */
export function useLayer(own: number): number {
  return Math.max(own, useContext(LayerContext))
}

interface LayerScopeProps {
  level: number
  children: ReactNode
}

/** Hands the level of a floating panel to everything that is opened from inside it. */
export function LayerScope({ level, children }: LayerScopeProps) {
  return <LayerContext value={level}>{children}</LayerContext>
}

const openDialogLayers = new Set<{ level: number; isInTab: boolean }>()

/** Tells that a dialog stands at this level while the caller is mounted. */
export function useOpenDialogLayer(level: number, isInTab: boolean): void {
  useEffect(() => {
    const entry = { level, isInTab }
    openDialogLayers.add(entry)
    return () => void openDialogLayers.delete(entry)
  }, [level, isInTab])
}

/** Whether a dialog wants its answer before anything else: from the page that is seen, or from the whole window. */
export const isDialogOpen = (over: 'page' | 'window'): boolean =>
  [...openDialogLayers].some(({ isInTab }) => over === 'page' || !isInTab)

/** The level for a question that must lie above every dialog now open, wherever it was asked. */
export function layerAboveDialogs(own: number): number {
  return Math.max(own, ...[...openDialogLayers].map((entry) => entry.level))
}

interface PortalContainerProviderProps {
  container: HTMLElement | null
  children: ReactNode
}

interface DialogPlace {
  container: HTMLElement | null
  /** What lies under the dialogs of a tab and can't be used while one is open. */
  page?: HTMLElement | null
}

const PortalContainerContext = createContext<HTMLElement | null>(null)
const DialogPlaceContext = createContext<DialogPlace>({ container: null })

/** Where menus, lists, popovers and tooltips are drawn: the tab's root, or the panel of an open dialog. */
export function PortalContainerProvider({ container, children }: PortalContainerProviderProps) {
  return <PortalContainerContext value={container}>{children}</PortalContainerContext>
}

/**
 * Where dialogs are drawn: the tab's root, so that they hide together with the tab. They hold up its page alone;
 * other tabs can be gone to while one is open.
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

/** Takes a page out of use as long as the caller, a dialog over it, is mounted. */
export function useInertPage(page: HTMLElement | null): void {
  useEffect(() => (page ? holdUp(page) : undefined), [page])
}

const dialogsOver = new WeakMap<HTMLElement, number>()
/** Screen readers say where the keyboard has gone only as long as they know the place that it came from. */
const HEARD_MS = 500

/**
 * Orca takes what was hidden from it for gone, also when it is back: it could no longer be read by the arrow keys after a
 * dialog, and tables led to the tabs. So on Linux pages under dialogs are only kept from the keyboard, and Orca keeps to
 * what is marked as modal.
 */
export const STAYS_HEARD = isLinux

/** Keeps the primitives from hiding what has it, as they do around each open list of choices. */
export const HEARD_MARK: Record<string, string> = STAYS_HEARD ? { 'data-radix-aria-hidden-exclude': '' } : {}

/** By Tab from one side of a page to the next control on the other. */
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
  /** A menu that closes gives the keyboard back to where it was opened, but the dialog has it now, or will in a moment. */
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

/** The primitive hides everything around a dialog over the whole window from screen readers, and at once: that has to wait, too. */
export function useLateHiding(isOverWindow: boolean): void {
  useEffect(() => {
    if (!isOverWindow) return
    // Nobody goes back to a dialog that fades.
    const hidden = document.querySelectorAll(`${HIDDEN}[aria-hidden=true]:not([data-state=closed])`)
    hidden.forEach((element) => element.removeAttribute('aria-hidden'))
    if (STAYS_HEARD) return
    const timer = setTimeout(() => {
      for (const element of hidden) if (element.matches(HIDDEN)) element.ariaHidden = 'true'
    }, HEARD_MS)
    return () => clearTimeout(timer)
  }, [isOverWindow])
}

/** The mark of the primitive, which it takes away when the dialog closes. */
const HIDDEN = '[data-aria-hidden=true]'
