import type { ComponentProps, PointerEvent } from 'react'

import { cn } from '@renderer/components/kit'

const CONTROLS = 'button, a, input, textarea, select, [role="combobox"]'

/** For windows without a frame: whoever drags it moves the window. Controls in it work as ever. */
export function WindowHandle({ className, ...rest }: ComponentProps<'div'>) {
  const move = (event: PointerEvent<HTMLElement>) => {
    if (event.target instanceof Element && event.target.closest(CONTROLS)) return
    const [left, top] = [event.screenX - window.screenX, event.screenY - window.screenY]
    follow(event, ({ screenX, screenY }) => window.moveTo(screenX - left, screenY - top))
  }
  return <div className={cn('select-none', className)} {...rest} onPointerDown={move} />
}

/** The corner by which a window without a frame is made larger or smaller. */
export function WindowCorner() {
  const resize = (event: PointerEvent<HTMLElement>) => {
    const [right, bottom] = [window.outerWidth - event.screenX, window.outerHeight - event.screenY]
    follow(event, ({ screenX, screenY }) => window.resizeTo(screenX + right, screenY + bottom))
  }
  return <div className="fixed right-0 bottom-0 size-4 cursor-nwse-resize" onPointerDown={resize} />
}

/** Follows the pointer until its button is up, once a frame. */
function follow(start: PointerEvent<HTMLElement>, onMove: (event: globalThis.PointerEvent) => void): void {
  if (start.button !== 0) return
  const { currentTarget: element, pointerId } = start
  element.setPointerCapture(pointerId)
  const moving = new AbortController()
  let frame = 0
  const options = { signal: moving.signal }
  const move = (event: globalThis.PointerEvent) => {
    cancelAnimationFrame(frame)
    frame = requestAnimationFrame(() => onMove(event))
  }
  element.addEventListener('pointermove', move, options)
  element.addEventListener('lostpointercapture', () => moving.abort(), options)
}
