import { Popover as Primitive } from 'radix-ui'
import { Activity, type ComponentProps, createContext, useContext, useEffect, useState } from 'react'

import { cn } from '../classes'
import { LEAVES_EARLY, returnKeyboard } from '../keyboardPlace'
import { layers, LayerScope, useLayer, usePortalContainer } from '../layers'
import { panelLook } from '../looks'
import { mergeUiProps } from '../uiProps'

/** The open state for contents that stay mounted; null for all others. */
const KeptContext = createContext<{ isOpen: boolean; hasOpened: boolean } | null>(null)

const EXIT_MS = 90

export interface PopoverProps extends ComponentProps<typeof Primitive.Root> {
  /** "lazy-keep" mounts the content at the first opening and then keeps what the user did in it. */
  mountStrategy?: 'unmount' | 'lazy-keep'
}

/** A panel for any content, which opens on a click on its trigger. */
export function Popover({ mountStrategy = 'unmount', ...rest }: PopoverProps) {
  if (mountStrategy === 'lazy-keep') return <KeepingPopover {...rest} />
  return (
    <KeptContext value={null}>
      <Primitive.Root {...rest} />
    </KeptContext>
  )
}

function KeepingPopover({
  open,
  defaultOpen = false,
  onOpenChange,
  children,
  ...rest
}: ComponentProps<typeof Primitive.Root>) {
  const [ownOpen, setOwnOpen] = useState(defaultOpen)
  const isOpen = open ?? ownOpen
  const [hasOpened, setHasOpened] = useState(isOpen)
  if (isOpen && !hasOpened) setHasOpened(true)
  return (
    <Primitive.Root
      {...rest}
      open={isOpen}
      onOpenChange={(next) => {
        setOwnOpen(next)
        onOpenChange?.(next)
      }}
    >
      <KeptContext value={{ isOpen, hasOpened }}>{children}</KeptContext>
    </Primitive.Root>
  )
}

export function PopoverTrigger(props: ComponentProps<typeof Primitive.Trigger>) {
  return <Primitive.Trigger data-slot="popover-trigger" {...mergeUiProps(props, 'part:popover-trigger')} />
}

/** Element next to which the panel is positioned, instead of the trigger. */
export function PopoverAnchor(props: ComponentProps<typeof Primitive.Anchor>) {
  return <Primitive.Anchor data-slot="popover-anchor" {...mergeUiProps(props, 'part:popover-anchor')} />
}

export interface PopoverContentProps extends ComponentProps<typeof Primitive.Content> {
  portalContainer?: HTMLElement | null
}

export function PopoverContent(props: PopoverContentProps) {
  const kept = useContext(KeptContext)
  if (!kept) return <Panel {...props} />
  if (!kept.hasOpened) return null
  return <KeptPanel {...props} isOpen={kept.isOpen} />
}

/**
 * The panel of a popover that stays mounted. While closed it is hidden with `Activity` and not only invisible, since it
 * must not react to Escape or hold the focus.
 */
function KeptPanel({ isOpen, ...rest }: PopoverContentProps & { isOpen: boolean }) {
  const [isShown, setIsShown] = useState(isOpen)
  if (isOpen && !isShown) setIsShown(true)
  useEffect(() => {
    if (isOpen) return
    const timer = setTimeout(setIsShown, EXIT_MS, false)
    return () => clearTimeout(timer)
  }, [isOpen])
  return (
    <Activity mode={isShown ? 'visible' : 'hidden'}>
      <Panel {...rest} forceMount />
    </Activity>
  )
}

function Panel({
  align = 'center',
  sideOffset = 4,
  forceMount,
  portalContainer,
  className,
  style,
  children,
  onCloseAutoFocus,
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
        className={cn(
          panelLook,
          'max-h-(--radix-popover-content-available-height) w-72 origin-(--radix-popover-content-transform-origin) overflow-y-auto p-4',
          className,
        )}
        {...mergeUiProps(rest, 'part:popover-content')}
        {...(!onCloseAutoFocus && LEAVES_EARLY)}
        style={{ zIndex: level, ...style }}
        onCloseAutoFocus={(event) => {
          onCloseAutoFocus?.(event)
          returnKeyboard(event)
        }}
      >
        <LayerScope level={level}>{children}</LayerScope>
      </Primitive.Content>
    </Primitive.Portal>
  )
}
