import { HoverCard as Primitive } from 'radix-ui'
import type { ComponentProps } from 'react'

import { cn } from '../classes'
import { layers, LayerScope, useLayer, usePortalContainer } from '../layers'
import { panelLook } from '../looks'
import { mergeUiProps } from '../uiProps'

/** A preview that opens while the pointer rests on its trigger. */
export function HoverCard(props: ComponentProps<typeof Primitive.Root>) {
  return <Primitive.Root {...props} />
}

export function HoverCardTrigger(props: ComponentProps<typeof Primitive.Trigger>) {
  return (
    <Primitive.Trigger data-slot="hover-card-trigger" {...mergeUiProps(props, 'part:hover-card-trigger')} />
  )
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
        style={{ zIndex: level, ...style }}
      >
        <LayerScope level={level}>{children}</LayerScope>
      </Primitive.Content>
    </Primitive.Portal>
  )
}
