import type { PointerEvent } from 'react'

const PRESSABLE = 'button, a, input, textarea, select, [role="combobox"], .window-no-drag'

/**
 * Moves a window without a frame by whatever has this as its `onPointerDown`. The browser does so by itself only for
 * windows that it has framed.
 */
export function moveWindow({
  button,
  target,
  currentTarget,
  pointerId,
  screenX,
  screenY,
}: PointerEvent): void {
  if (button !== 0 || (target as Element).closest(PRESSABLE)) return
  const left = window.screenX - screenX
  const top = window.screenY - screenY
  const move = (event: globalThis.PointerEvent) => window.moveTo(left + event.screenX, top + event.screenY)
  const ended = new AbortController()
  const { signal } = ended
  // Else the window loses the pointer when that is quicker.
  currentTarget.setPointerCapture(pointerId)
  const handle = currentTarget as HTMLElement
  handle.addEventListener('pointermove', move, { signal })
  handle.addEventListener('lostpointercapture', () => ended.abort(), { signal })
}
