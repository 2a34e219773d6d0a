import { type MouseEvent as ReactMouseEvent, useCallback, useEffect, useRef, useState } from 'react'

import { useLatest } from '@renderer/hooks/useLatest'

interface ResizeDragOptions {
  /** `stop` ends the drag, for a pane that folds when it becomes too narrow. */
  onMove: (event: MouseEvent, stop: () => void) => void
  onEnd?: () => void
  cursor?: string
}

/** Resizing by dragging a handle. `startResizing` is the handler of its `pointerdown` or `mousedown` event. */
export function useResizeDrag({ onMove, onEnd, cursor = 'col-resize' }: ResizeDragOptions) {
  const [isResizing, setIsResizing] = useState(false)
  const callbacks = useLatest({ onMove, onEnd })
  const endDrag = useRef<(() => void) | null>(null)

  const startResizing = useCallback(
    (event: ReactMouseEvent) => {
      event.preventDefault()
      endDrag.current?.()

      const { style, dataset } = document.body
      const { cursor: oldCursor, userSelect: oldUserSelect } = style
      style.cursor = cursor
      style.userSelect = 'none'
      // Disables pointer events in iframes, which would otherwise swallow the moves above them and the release.
      dataset['framesRest'] = ''
      setIsResizing(true)

      const listeners = new AbortController()
      const { signal } = listeners
      const end = () => {
        if (signal.aborted) return
        listeners.abort()
        endDrag.current = null
        style.cursor = oldCursor
        style.userSelect = oldUserSelect
        delete dataset['framesRest']
        setIsResizing(false)
        callbacks.current.onEnd?.()
      }
      endDrag.current = end

      // Not mouse events, because none follow a `pointerdown` whose default was prevented.
      document.addEventListener('pointermove', (move) => callbacks.current.onMove(move, end), { signal })
      document.addEventListener('pointerup', end, { signal })
      document.addEventListener('pointercancel', end, { signal })
      document.documentElement.addEventListener('pointerleave', end, { signal })
      document.addEventListener('visibilitychange', () => document.hidden && end(), { signal })
      window.addEventListener('blur', end, { signal })
    },
    [callbacks, cursor],
  )

  useEffect(() => () => endDrag.current?.(), [])

  return { isResizing, startResizing }
}
