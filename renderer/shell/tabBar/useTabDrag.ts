import { type PointerEvent as ReactPointerEvent, useEffect, useRef, useState } from 'react'

import { useLatest } from '@renderer/hooks/useLatest'

/** A press becomes a drag after this way. */
const DRAG_DISTANCE = 5
/** So far below or above the strip a tab leaves it. */
const LEAVE_DISTANCE = 48
const GAP = 4

/** How a tab looks while one is dragged. */
export interface TabDragState {
  isDragging: boolean
  /** It would leave the strip if it were dropped now. */
  isGhost: boolean
  /** A drop has put the tabs in their places: they must not move there again. */
  noTransition: boolean
  translateX: number
  onPointerDown: (event: ReactPointerEvent) => void
}

interface Drag {
  id: string
  /** The tabs that it can stand among, with their places before the drag. */
  ids: readonly string[]
  boxes: DOMRect[]
  from: number
  to: number
  x: number
  isOutside: boolean
  /** In the window; outside of it where it has left. */
  pointer: { x: number; y: number }
}

interface TabDragOptions {
  findElement: (id: string) => Element | undefined
  onMove: (id: string, to: number) => void
  /** Absent: no tab can leave the window. */
  onDetach?: (id: string, droppedAt: { x: number; y: number }) => void
}

/** Lets tabs be put in order, and pulled out of the strip. */
export function useTabDrag(options: TabDragOptions) {
  const latest = useLatest(options)
  const [drag, setDrag] = useState<Drag>()
  const [hasDropped, setHasDropped] = useState(false)
  const stop = useRef<() => void>(undefined)
  useEffect(() => () => stop.current?.(), [])

  const begin = (event: ReactPointerEvent, id: string, ids: readonly string[]) => {
    if (event.button !== 0) return
    const { clientX: startX, clientY: startY } = event
    const boxes = ids.map(
      (other) => latest.current.findElement(other)?.getBoundingClientRect() ?? new DOMRect(),
    )
    const from = ids.indexOf(id)
    const own = boxes[from]!
    let current: Drag | undefined

    let droppedAt = { x: event.screenX, y: event.screenY }

    const follow = ({ clientX, clientY, screenX, screenY }: PointerEvent) => {
      droppedAt = { x: screenX, y: screenY }
      const x = clientX - startX
      if (!current && Math.hypot(x, clientY - startY) < DRAG_DISTANCE) return
      const centre = own.left + own.width / 2 + x
      const to = boxes.filter((box, place) => place !== from && box.left + box.width / 2 < centre).length
      const isOutside =
        latest.current.onDetach !== undefined &&
        (clientY < own.top - LEAVE_DISTANCE || clientY > own.bottom + LEAVE_DISTANCE)
      current = { id, ids, boxes, from, to, x, isOutside, pointer: { x: clientX, y: clientY } }
      setDrag(current)
    }
    const listeners = new AbortController()
    const { signal } = listeners
    const end = (isDrop: boolean) => {
      listeners.abort()
      stop.current = undefined
      setDrag(undefined)
      if (!current) return
      // The click that follows belongs to the drag.
      const swallow = (click: MouseEvent) => click.stopPropagation()
      window.addEventListener('click', swallow, { capture: true, once: true })
      setTimeout(() => window.removeEventListener('click', swallow, { capture: true }))
      if (!isDrop) return
      setHasDropped(true)
      requestAnimationFrame(() => setHasDropped(false))
      if (current.isOutside) latest.current.onDetach?.(id, droppedAt)
      else if (current.to !== from) latest.current.onMove(id, current.to)
    }
    stop.current = () => end(false)
    window.addEventListener('pointermove', follow, { signal })
    window.addEventListener('pointerup', () => end(true), { signal })
    window.addEventListener('pointercancel', () => end(false), { signal })
    window.addEventListener('keydown', ({ key }) => key === 'Escape' && end(false), { signal })
  }

  /** `ids` are the tabs that this one can change places with; without any it stays where it is. */
  const dragOf = (id: string, ids: readonly string[] | undefined): TabDragState => ({
    isDragging: drag?.id === id,
    isGhost: drag?.id === id && drag.isOutside,
    noTransition: hasDropped,
    translateX: drag ? shiftOf(drag, id) : 0,
    onPointerDown: (event) => ids && begin(event, id, ids),
  })
  return { dragOf, pulledOut: drag?.isOutside ? { id: drag.id, ...drag.pointer } : undefined }
}

/** The others make room. */
function shiftOf({ id: draggedId, ids, boxes, from, to, x, isOutside }: Drag, id: string): number {
  if (id === draggedId) return x
  const place = ids.indexOf(id)
  if (place < 0) return 0
  const room = boxes[from]!.width + GAP
  if (place > from && (isOutside || place <= to)) return -room
  return !isOutside && place < from && place >= to ? room : 0
}
