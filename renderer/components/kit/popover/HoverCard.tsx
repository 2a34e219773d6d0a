import { HoverCard as Primitive } from 'radix-ui'
import type { ComponentProps, PointerEvent } from 'react'

import { cn } from '../classes'
import { layers, LayerScope, useLayer, usePortalContainer } from '../layers'
import { panelLook } from '../looks'
import { mergeUiProps } from '../uiProps'

/** A preview that opens while the pointer rests on its trigger. */
export function HoverCard(props: ComponentProps<typeof Primitive.Root>) {
  return <Primitive.Root {...props} />
}

export function HoverCardTrigger({ onPointerEnter, ...rest }: ComponentProps<typeof Primitive.Trigger>) {
  return (
    <Primitive.Trigger
      data-slot="hover-card-trigger"
      {...mergeUiProps(rest, 'part:hover-card-trigger')}
      onPointerEnter={(event) => {
        onPointerEnter?.(event)
        ignoreResting(event)
      }}
    />
  )
}

let last = { x: NaN, y: NaN }
document.addEventListener('pointermove', ({ screenX, screenY }) => (last = { x: screenX, y: screenY }), {
  capture: true,
  passive: true,
})

/**
 * Ignores `pointerenter` when the page has moved and not the pointer, as below an answer that grows: nobody asked for a
 * preview then. It also lets a preview close that was opened by keyboard under the resting pointer.
 */
function ignoreResting(event: PointerEvent): void {
  if (event.screenX === last.x && event.screenY === last.y) event.preventDefault()
}

interface HoverCardContentProps extends ComponentProps<typeof Primitive.Content> {
  portalContainer?: HTMLElement | null
}

export function HoverCardContent({
  align = 'center',
  sideOffset = 4,
  portalContainer,
  className,
  style,
  children,
  ...rest
}: HoverCardContentProps) {
  const provided = usePortalContainer()
  const level = useLayer(layers.overlay)
  return (
    <Primitive.Portal container={portalContainer ?? provided ?? undefined}>
      <Primitive.Content
        data-slot="hover-card-content"
        align={align}
        sideOffset={sideOffset}
        className={cn(panelLook, 'w-80 origin-(--radix-hover-card-content-transform-origin) p-4', className)}
        {...mergeUiProps(rest, 'part:hover-card-content')}
        onPointerEnter={ignoreResting}
        style={{ zIndex: level, ...style }}
      >
        <LayerScope level={level}>{children}</LayerScope>
      </Primitive.Content>
    </Primitive.Portal>
  )
}
