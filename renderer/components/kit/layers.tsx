import { createContext, type ReactNode, useContext, useEffect } from 'react'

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

const openDialogLayers = new Set<{ level: number }>()

/** Tells that a dialog stands at this level while the caller is mounted. */
export function useOpenDialogLayer(level: number): void {
  useEffect(() => {
    const entry = { level }
    openDialogLayers.add(entry)
    return () => void openDialogLayers.delete(entry)
  }, [level])
}

/** The level for a question that must lie above every dialog now open, wherever it was asked. */
export function layerAboveDialogs(own: number): number {
  return Math.max(own, ...[...openDialogLayers].map((entry) => entry.level))
}

interface PortalContainerProviderProps {
  container: HTMLElement | null
  children: ReactNode
}

const PortalContainerContext = createContext<HTMLElement | null>(null)
const DialogPortalContainerContext = createContext<HTMLElement | null>(null)

/** Where menus, lists, popovers and tooltips are drawn: the tab's root, or the panel of an open dialog. */
export function PortalContainerProvider({ container, children }: PortalContainerProviderProps) {
  return <PortalContainerContext value={container}>{children}</PortalContainerContext>
}

/** Where dialogs are drawn: the tab's root, so that they hide together with the tab. */
export function DialogPortalContainerProvider({ container, children }: PortalContainerProviderProps) {
  return <DialogPortalContainerContext value={container}>{children}</DialogPortalContainerContext>
}

export function usePortalContainer(): HTMLElement | null {
  return useContext(PortalContainerContext)
}

export function useDialogPortalContainer(): HTMLElement | null {
  return useContext(DialogPortalContainerContext)
}
