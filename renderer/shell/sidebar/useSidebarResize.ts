import { type RefObject, useRef } from 'react'

import { useResizeDrag } from '@renderer/components/kit'

/** Pixels. What lies between the icons and the narrowest list is only passed through. */
export const SIDEBAR_WIDTH = { hidden: 0, icons: 50, narrowest: 120, widest: 280 } as const
const HIDE_BELOW = 20

const isIntermediateSidebarWidth = (width: number): boolean =>
  width > SIDEBAR_WIDTH.icons && width < SIDEBAR_WIDTH.narrowest

/** What a stored width looks like; an odd one may stem from another version. */
export function getSidebarDisplayWidth(width: number): number {
  if (width < HIDE_BELOW) return SIDEBAR_WIDTH.hidden
  if (width < SIDEBAR_WIDTH.narrowest) return SIDEBAR_WIDTH.icons
  return Math.min(width, SIDEBAR_WIDTH.widest)
}

interface SidebarResize {
  sidebarRef: RefObject<HTMLElement | null>
  startResizing: ReturnType<typeof useResizeDrag>['startResizing']
}

/** Drags the edge of the sidebar: to icons alone, to nothing, or to a list of any width. */
export function useSidebarResize(
  width: number,
  setWidth: (width: number) => void,
  onResizePreview?: (width: number | null) => void,
): SidebarResize {
  const sidebarRef = useRef<HTMLElement>(null)
  const drag = useRef({ from: 0, last: null as number | null })

  const { startResizing } = useResizeDrag({
    onMove({ clientX }) {
      const place = clientX - (sidebarRef.current?.parentElement?.getBoundingClientRect().left ?? 0)
      const candidate =
        place < HIDE_BELOW
          ? SIDEBAR_WIDTH.hidden
          : Math.min(SIDEBAR_WIDTH.widest, Math.max(SIDEBAR_WIDTH.icons, place))
      drag.current.last = candidate
      const isPassing = isIntermediateSidebarWidth(candidate)
      onResizePreview?.(isPassing ? candidate : null)
      if (!isPassing) setWidth(candidate)
    },
    onEnd() {
      const { from, last } = drag.current
      if (last !== null && isIntermediateSidebarWidth(last)) {
        setWidth(last > from ? SIDEBAR_WIDTH.narrowest : SIDEBAR_WIDTH.icons)
      }
      onResizePreview?.(null)
    },
  })
  return {
    sidebarRef,
    startResizing: (event) => {
      drag.current = { from: getSidebarDisplayWidth(width), last: null }
      startResizing(event)
    },
  }
}
