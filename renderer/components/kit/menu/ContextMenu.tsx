import { ChevronRightIcon } from 'lucide-react'
import { ContextMenu as Primitive } from 'radix-ui'
import { type ComponentProps, type ReactNode, useContext, useEffect, useState } from 'react'

import { cn } from '../classes'
import { LEAVES_EARLY, returnKeyboard } from '../keyboardPlace'
import { layers, LayerScope, useLayer, usePortalContainer, useTabPageElement } from '../layers'
import { mergeUiProps } from '../uiProps'
import { menuPanelLook } from './looks'
import { makeMenuItems, panelRoom, useGuardedPointerUp } from './menuItems'
import { OpeningPointerUpContext, OpeningPointerUpGuard } from './openingPointerUp'

/** The menu of a right click. */
export function ContextMenu({ onOpenChange, ...rest }: ComponentProps<typeof Primitive.Root>) {
  const [guard] = useState(() => new OpeningPointerUpGuard())
  useEffect(() => guard.clear, [guard])
  // In a tab the menu isn't modal, so that the rest of the window stays usable.
  const isInTab = useTabPageElement() !== null
  return (
    <OpeningPointerUpContext value={guard}>
      <Primitive.Root
        modal={!isInTab}
        {...rest}
        onOpenChange={(open) => {
          if (!open) guard.clear()
          onOpenChange?.(open)
        }}
      />
    </OpeningPointerUpContext>
  )
}

export function ContextMenuTrigger({
  disabled,
  onContextMenu,
  ...rest
}: ComponentProps<typeof Primitive.Trigger>) {
  const guard = useContext(OpeningPointerUpContext)
  return (
    <Primitive.Trigger
      data-slot="context-menu-trigger"
      disabled={disabled}
      {...mergeUiProps(rest, 'part:context-menu-trigger')}
      onContextMenu={(event) => {
        if (!disabled) guard?.markOpeningPointerUp()
        onContextMenu?.(event)
      }}
    />
  )
}

interface ContextMenuContentProps extends ComponentProps<typeof Primitive.Content> {
  portalContainer?: HTMLElement | null
}

export function ContextMenuContent({
  portalContainer,
  onPointerUpCapture,
  onCloseAutoFocus,
  className,
  style,
  children,
  ...rest
}: ContextMenuContentProps) {
  const provided = usePortalContainer()
  // Above image previews, since the right click may have been on one.
  const level = useLayer(layers.imagePreview)
  return (
    <Primitive.Portal container={portalContainer ?? provided ?? undefined}>
      <Primitive.Content
        data-slot="context-menu-content"
        className={cn(menuPanelLook, panelRoom['context-menu'], className)}
        {...mergeUiProps(rest, 'part:context-menu-content')}
        {...(!onCloseAutoFocus && LEAVES_EARLY)}
        style={{ zIndex: level, ...style }}
        onPointerUpCapture={useGuardedPointerUp(onPointerUpCapture)}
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

export const {
  Item: ContextMenuItem,
  CheckboxItem: ContextMenuCheckboxItem,
  Separator: ContextMenuSeparator,
  Sub: ContextMenuSub,
  SubTrigger: ContextMenuSubTrigger,
  SubContent: ContextMenuSubContent,
} = makeMenuItems(Primitive, 'context-menu')

export function ContextMenuShortcut({ className, ...rest }: ComponentProps<'span'>) {
  return (
    <span
      data-slot="context-menu-shortcut"
      className={cn('ml-auto text-xs tracking-widest text-muted-foreground', className)}
      {...mergeUiProps(rest, 'ui.context-menu-shortcut part:context-menu-shortcut')}
    />
  )
}

type ContextMenuItemContentProps = {
  icon?: ReactNode
  badge?: ReactNode
  className?: string
  children?: ReactNode
} & ({ shortcut?: string; hasSubmenu?: never } | { hasSubmenu?: boolean; shortcut?: never })

/** Content of a row in context and dropdown menus: icon and label, then badge, shortcut or arrow. */
export function ContextMenuItemContent({
  icon,
  badge,
  shortcut,
  hasSubmenu = false,
  className,
  children,
}: ContextMenuItemContentProps) {
  return (
    <>
      <span
        data-ui="ui.context-menu-item-content"
        className={cn('flex min-w-0 flex-1 items-center gap-2', className)}
      >
        {icon && <span className="flex size-4 shrink-0 items-center justify-center">{icon}</span>}
        <span className="truncate">{children}</span>
      </span>
      <span data-ui="ui.context-menu-item-content" className="ml-auto flex shrink-0 items-center gap-2">
        {badge}
        {shortcut && <ContextMenuShortcut>{shortcut}</ContextMenuShortcut>}
        {hasSubmenu && <ChevronRightIcon size={16} aria-hidden className="text-muted-foreground" />}
      </span>
    </>
  )
}
