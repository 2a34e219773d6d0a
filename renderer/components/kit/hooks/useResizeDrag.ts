import { type MouseEvent as ReactMouseEvent, useCallback, useEffect, useRef, useState } from 'react'

import { useLatest } from '@renderer/hooks/useLatest'

interface ResizeDragOptions {
  /** `stop` ends the drag, for a pane that folds when it becomes too narrow. */
  onMove: (event: MouseEvent, stop: () => void) => void
  onEnd?: () => void
  cursor?: string
}

/** Lets a grip resize something; `startResizing` takes the press, be it a pointer or a mouse event. */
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
      // Pages in frames would keep the moves above them, and the release.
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

      // Pointer events, because a pointer-down whose default was stopped sends no mouse events.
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
