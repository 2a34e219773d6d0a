import { type RefObject, useEffect } from 'react'

const LINE_HEIGHT = 16

/** Vertical distance of a wheel event in pixels, whichever unit the event uses. */
export function getWheelDeltaY(event: WheelEvent, element: HTMLElement): number {
  if (event.deltaMode === WheelEvent.DOM_DELTA_LINE) return event.deltaY * LINE_HEIGHT
  if (event.deltaMode === WheelEvent.DOM_DELTA_PAGE) return event.deltaY * element.clientHeight
  return event.deltaY
}

/**
 * Scrolls an element on wheel events by itself. In a popover above a dialog it wouldn't scroll otherwise, because the
 * dialog blocks wheel events outside its own panel.
 */
export function useModalPopoverWheel(ref: RefObject<HTMLElement | null>): void {
  useEffect(() => {
    const element = ref.current
    if (!element) return
    const scroll = (event: WheelEvent) => {
      if (element.scrollHeight <= element.clientHeight) return
      event.preventDefault()
      event.stopPropagation()
      element.scrollTop += getWheelDeltaY(event, element)
    }
    element.addEventListener('wheel', scroll, { passive: false })
    return () => element.removeEventListener('wheel', scroll)
  }, [ref])
}
