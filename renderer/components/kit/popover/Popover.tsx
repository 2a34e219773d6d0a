import { Popover as Primitive } from 'radix-ui'
import type { ComponentProps } from 'react'

import { cn } from '../classes'
import { layers, LayerScope, useLayer, usePortalContainer } from '../layers'
import { panelLook } from '../looks'
import { mergeUiProps } from '../uiProps'

/** A panel that opens by a press on its trigger and may hold anything. */
export function Popover(props: ComponentProps<typeof Primitive.Root>) {
  return <Primitive.Root {...props} />
}

export function PopoverTrigger(props: ComponentProps<typeof Primitive.Trigger>) {
  return <Primitive.Trigger data-slot="popover-trigger" {...mergeUiProps(props, 'part:popover-trigger')} />
}

/** Another element than the trigger to place the panel against. */
export function PopoverAnchor(props: ComponentProps<typeof Primitive.Anchor>) {
  return <Primitive.Anchor data-slot="popover-anchor" {...mergeUiProps(props, 'part:popover-anchor')} />
}

export interface PopoverContentProps extends ComponentProps<typeof Primitive.Content> {
  portalContainer?: HTMLElement | null
}

export function PopoverContent({
  align = 'center',
  sideOffset = 4,
  forceMount,
  portalContainer,
  className,
  style,
  children,
  ...rest
}: PopoverContentProps) {
  const provided = usePortalContainer()
  const level = useLayer(layers.overlay)
  return (
    <Primitive.Portal container={portalContainer ?? provided ?? undefined} forceMount={forceMount}>
      <Primitive.Content
        data-slot="popover-content"
        align={align}
        sideOffset={sideOffset}
        forceMount={forceMount}
        className={cn(panelLook, 'w-72 origin-(--radix-popover-content-transform-origin) p-4', className)}
        {...mergeUiProps(rest, 'part:popover-content')}
        style={{ zIndex: level, ...style }}
      >
        <LayerScope level={level}>{children}</LayerScope>
      </Primitive.Content>
    </Primitive.Portal>
  )
}
