import { clamp } from '@shared/utils/clamp'
import { Activity, type ReactNode, useEffect, useLayoutEffect, useRef, useState } from 'react'

import { ErrorBoundaryCustomized } from '@renderer/components/error'
import { cn, useResizeDrag } from '@renderer/components/kit'
import { usePersistCache } from '@renderer/hooks/useCache'

import { PaneSplitter } from './PaneSplitter'

const WIDTH = { min: 200, max: 360 } as const
const USUAL_WIDTH = 240
const MOTION_MS = 180

const clampWidth = (width: number) => clamp(width, WIDTH.min, WIDTH.max)

/** The width that the list beside a conversation has in every window. */
function useResourceListPaneWidth(): [width: number, setWidth: (width: number) => void] {
  const [stored, store] = usePersistCache('ui.conversation.pane_width')
  return [clampWidth(stored), (width) => store(clampWidth(width))]
}

interface PageSidebarProps {
  open: boolean
  /** By dragging its edge far to the left. */
  onPaneCollapse?: () => void
  children: ReactNode
}

/** The list beside a conversation. Closed, it keeps its search and its place. */
export function PageSidebar({ open, onPaneCollapse, children }: PageSidebarProps) {
  const { pane, width, setWidth, isResizing, startResizing } = usePaneResize(onPaneCollapse)
  const isSeen = useLinger(open, MOTION_MS)
  useLayoutEffect(() => {
    document.documentElement.style.setProperty('--assistants-width', `${width}px`)
  }, [width])
  return (
    <div
      ref={pane}
      data-ui="chat.page-sidebar.conversation-navigation part:conversation-navigation"
      data-resizing={isResizing || undefined}
      className={cn(
        'relative shrink-0 transition-[width,opacity] duration-180 ease-out data-resizing:transition-none',
        !open && 'opacity-0',
      )}
      style={{ width: open ? width : 0 }}
    >
      <Activity mode={isSeen ? 'visible' : 'hidden'}>
        <div className="size-full overflow-hidden" inert={!open}>
          <div className="h-full" style={{ width }}>
            <ErrorBoundaryCustomized>{children}</ErrorBoundaryCustomized>
          </div>
        </div>
      </Activity>
      {open && (
        <PaneSplitter
          {...WIDTH}
          edge="right"
          width={width}
          isResizing={isResizing}
          onResize={setWidth}
          onPointerDown={startResizing}
        />
      )}
    </div>
  )
}

function usePaneResize(onPaneCollapse?: () => void) {
  const pane = useRef<HTMLDivElement>(null)
  const [width, setWidth] = useResourceListPaneWidth()
  const drag = useRef({ left: 0, start: 0, isCollapsing: false })
  const { isResizing, startResizing } = useResizeDrag({
    onMove({ clientX }, stop) {
      const { left, start } = drag.current
      const next = clientX - left
      if (next >= WIDTH.min || clientX - start > -WIDTH.min) return setWidth(next)
      // It comes back as wide as usual.
      setWidth(USUAL_WIDTH)
      drag.current.isCollapsing = true
      stop()
    },
    onEnd() {
      if (!drag.current.isCollapsing) return
      drag.current.isCollapsing = false
      onPaneCollapse?.()
    },
  })
  return {
    pane,
    width,
    setWidth,
    isResizing,
    startResizing(event: React.PointerEvent) {
      const { left } = pane.current!.getBoundingClientRect()
      drag.current = { left, start: event.clientX, isCollapsing: false }
      startResizing(event)
    },
  }
}

/** True as long as `isOn`, and a moment longer. */
function useLinger(isOn: boolean, ms: number): boolean {
  const [lingers, setLingers] = useState(isOn)
  useEffect(() => {
    const timer = setTimeout(setLingers, isOn ? 0 : ms, isOn)
    return () => clearTimeout(timer)
  }, [isOn, ms])
  return isOn || lingers
}
