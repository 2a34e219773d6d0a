import { PointerSensor, type PointerSensorOptions } from '@dnd-kit/core'
import type { PointerEvent } from 'react'

function isInNoDragZone(element: Element | null): boolean {
  for (let node = element; node; node = node.parentElement) {
    if (node instanceof HTMLElement && node.dataset.noDnd) return true
  }
  return false
}

/**
 * Drag sensor for the main mouse button. It ignores elements marked `data-no-dnd`, and menus and dialogs that an item
 * has opened: React passes their events to the item, though they are rendered elsewhere.
 */
export class PortalSafePointerSensor extends PointerSensor {
  static override activators = [
    {
      eventName: 'onPointerDown' as const,
      handler: (event: PointerEvent, { onActivation }: PointerSensorOptions): boolean => {
        const { nativeEvent, currentTarget } = event
        const target = nativeEvent.target as Element | null
        if (!nativeEvent.isPrimary || nativeEvent.button !== 0) return false
        if (!currentTarget.contains(target) || isInNoDragZone(target)) return false
        onActivation?.({ event: nativeEvent })
        return true
      },
    },
  ]
}
