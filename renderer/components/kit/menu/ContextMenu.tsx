import { CheckIcon, ChevronRightIcon } from 'lucide-react'
import { ContextMenu as Primitive } from 'radix-ui'
import {
  type ComponentProps,
  type PointerEvent,
  type ReactNode,
  useContext,
  useEffect,
  useState,
} from 'react'

import { cn } from '../classes'
import { returnKeyboard } from '../keyboardPlace'
import { layers, LayerScope, useLayer, usePortalContainer, useTabPageElement } from '../layers'
import { mergeUiProps } from '../uiProps'
import {
  menuItemVariants,
  menuMarkLook,
  menuPanelLook,
  menuSeparatorLook,
  openSubTriggerLook,
  submenuPlace,
} from './looks'
import { OpeningPointerUpContext, OpeningPointerUpGuard } from './openingPointerUp'

/** The menu of a right click. */
export function ContextMenu({ onOpenChange, ...rest }: ComponentProps<typeof Primitive.Root>) {
  const [guard] = useState(() => new OpeningPointerUpGuard())
  useEffect(() => guard.clear, [guard])
  // In a tab it leaves the rest of the window in use.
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

function useGuardedPointerUp(
  onPointerUpCapture: ((event: PointerEvent<HTMLDivElement>) => void) | undefined,
) {
  const guard = useContext(OpeningPointerUpContext)
  return (event: PointerEvent<HTMLDivElement>) => {
    onPointerUpCapture?.(event)
    if (guard?.consumeOpeningPointerUp()) event.stopPropagation()
  }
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
  const level = useLayer(layers.menu)
  return (
    <Primitive.Portal container={portalContainer ?? provided ?? undefined}>
      <Primitive.Content
        data-slot="context-menu-content"
        className={cn(
          menuPanelLook,
          'max-h-(--radix-context-menu-content-available-height) origin-(--radix-context-menu-content-transform-origin)',
          className,
        )}
        {...mergeUiProps(rest, 'part:context-menu-content')}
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

export function ContextMenuSub(props: ComponentProps<typeof Primitive.Sub>) {
  return <Primitive.Sub {...props} />
}

interface SubTriggerProps extends ComponentProps<typeof Primitive.SubTrigger> {
  inset?: boolean
}

export function ContextMenuSubTrigger({ inset = false, className, children, ...rest }: SubTriggerProps) {
  return (
    <Primitive.SubTrigger
      data-slot="context-menu-sub-trigger"
      data-inset={inset}
      className={cn(menuItemVariants({ inset }), openSubTriggerLook, className)}
      {...mergeUiProps(rest, 'part:context-menu-sub-trigger')}
    >
      {children}
      <ChevronRightIcon size={16} aria-hidden className="ml-auto" />
    </Primitive.SubTrigger>
  )
}

export function ContextMenuSubContent({
  onPointerUpCapture,
  className,
  style,
  ...rest
}: ComponentProps<typeof Primitive.SubContent>) {
  const level = useLayer(layers.menu)
  return (
    <Primitive.SubContent
      data-slot="context-menu-sub-content"
      {...submenuPlace}
      className={cn(
        menuPanelLook,
        'max-h-(--radix-context-menu-content-available-height) origin-(--radix-context-menu-content-transform-origin)',
        className,
      )}
      {...mergeUiProps(rest, 'part:context-menu-sub-content')}
      style={{ zIndex: level, ...style }}
      onPointerUpCapture={useGuardedPointerUp(onPointerUpCapture)}
    />
  )
}

interface ContextMenuItemProps extends ComponentProps<typeof Primitive.Item> {
  variant?: 'default' | 'destructive'
  /** Keeps the column of check marks free. */
  inset?: boolean
}

export function ContextMenuItem({
  variant = 'default',
  inset = false,
  className,
  ...rest
}: ContextMenuItemProps) {
  return (
    <Primitive.Item
      data-slot="context-menu-item"
      data-variant={variant}
      data-inset={inset}
      className={cn(menuItemVariants({ variant, inset }), className)}
      {...mergeUiProps(rest, 'part:context-menu-item')}
    />
  )
}

export function ContextMenuCheckboxItem({
  className,
  children,
  ...rest
}: ComponentProps<typeof Primitive.CheckboxItem>) {
  return (
    <Primitive.CheckboxItem
      data-slot="context-menu-checkbox-item"
      className={cn(menuItemVariants({ inset: true }), className)}
      {...mergeUiProps(rest, 'part:context-menu-checkbox-item')}
    >
      <span className={cn(menuMarkLook, 'size-4')}>
        <Primitive.ItemIndicator>
          <CheckIcon size={16} aria-hidden />
        </Primitive.ItemIndicator>
      </span>
      {children}
    </Primitive.CheckboxItem>
  )
}

export function ContextMenuSeparator({ className, ...rest }: ComponentProps<typeof Primitive.Separator>) {
  return (
    <Primitive.Separator
      data-slot="context-menu-separator"
      className={cn(menuSeparatorLook, className)}
      {...mergeUiProps(rest, 'part:context-menu-separator')}
    />
  )
}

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

/** What a row of either menu family holds: glyph and label, then badge, shortcut or arrow. */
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
