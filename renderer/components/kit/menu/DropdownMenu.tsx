import { CheckIcon, ChevronRightIcon } from 'lucide-react'
import { DropdownMenu as Primitive } from 'radix-ui'
import type { ComponentProps } from 'react'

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

const panelRoom =
  'max-h-(--radix-dropdown-menu-content-available-height) origin-(--radix-dropdown-menu-content-transform-origin)'

/** The menu of a button. */
export function DropdownMenu(props: ComponentProps<typeof Primitive.Root>) {
  // In a tab it leaves the rest of the window in use.
  const isInTab = useTabPageElement() !== null
  return <Primitive.Root modal={!isInTab} {...props} />
}

export function DropdownMenuTrigger(props: ComponentProps<typeof Primitive.Trigger>) {
  return (
    <Primitive.Trigger
      data-slot="dropdown-menu-trigger"
      {...mergeUiProps(props, 'part:dropdown-menu-trigger')}
    />
  )
}

export function DropdownMenuPortal({ container, ...rest }: ComponentProps<typeof Primitive.Portal>) {
  const provided = usePortalContainer()
  return <Primitive.Portal container={container ?? provided ?? undefined} {...rest} />
}

export interface DropdownMenuContentProps extends ComponentProps<typeof Primitive.Content> {
  portalContainer?: HTMLElement | null
}

export function DropdownMenuContent({
  sideOffset = 4,
  portalContainer,
  className,
  style,
  children,
  onCloseAutoFocus,
  ...rest
}: DropdownMenuContentProps) {
  const level = useLayer(layers.menu)
  return (
    <DropdownMenuPortal container={portalContainer}>
      <Primitive.Content
        data-slot="dropdown-menu-content"
        sideOffset={sideOffset}
        className={cn(menuPanelLook, panelRoom, className)}
        {...mergeUiProps(rest, 'part:dropdown-menu-content')}
        style={{ zIndex: level, ...style }}
        onCloseAutoFocus={(event) => {
          onCloseAutoFocus?.(event)
          returnKeyboard(event)
        }}
      >
        <LayerScope level={level}>{children}</LayerScope>
      </Primitive.Content>
    </DropdownMenuPortal>
  )
}

interface DropdownMenuItemProps extends ComponentProps<typeof Primitive.Item> {
  variant?: 'default' | 'destructive'
}

export function DropdownMenuItem({ variant = 'default', className, ...rest }: DropdownMenuItemProps) {
  return (
    <Primitive.Item
      data-slot="dropdown-menu-item"
      data-variant={variant}
      className={cn(menuItemVariants({ variant }), className)}
      {...mergeUiProps(rest, 'part:dropdown-menu-item')}
    />
  )
}

export function DropdownMenuCheckboxItem({
  className,
  children,
  ...rest
}: ComponentProps<typeof Primitive.CheckboxItem>) {
  return (
    <Primitive.CheckboxItem
      data-slot="dropdown-menu-checkbox-item"
      className={cn(menuItemVariants({ inset: true }), className)}
      {...mergeUiProps(rest, 'part:dropdown-menu-checkbox-item')}
    >
      <span className={cn(menuMarkLook, 'size-3.5')}>
        <Primitive.ItemIndicator>
          <CheckIcon size={16} aria-hidden />
        </Primitive.ItemIndicator>
      </span>
      {children}
    </Primitive.CheckboxItem>
  )
}

export function DropdownMenuRadioGroup(props: ComponentProps<typeof Primitive.RadioGroup>) {
  return (
    <Primitive.RadioGroup
      data-slot="dropdown-menu-radio-group"
      {...mergeUiProps(props, 'part:dropdown-menu-radio-group')}
    />
  )
}

export function DropdownMenuRadioItem({
  className,
  children,
  ...rest
}: ComponentProps<typeof Primitive.RadioItem>) {
  return (
    <Primitive.RadioItem
      data-slot="dropdown-menu-radio-item"
      className={cn(menuItemVariants({ inset: true }), className)}
      {...mergeUiProps(rest, 'part:dropdown-menu-radio-item')}
    >
      <span className={cn(menuMarkLook, 'size-3.5')}>
        <Primitive.ItemIndicator>
          <span className="block size-2 rounded-full bg-current" />
        </Primitive.ItemIndicator>
      </span>
      {children}
    </Primitive.RadioItem>
  )
}

export function DropdownMenuSeparator({ className, ...rest }: ComponentProps<typeof Primitive.Separator>) {
  return (
    <Primitive.Separator
      data-slot="dropdown-menu-separator"
      className={cn(menuSeparatorLook, className)}
      {...mergeUiProps(rest, 'part:dropdown-menu-separator')}
    />
  )
}

export function DropdownMenuSub(props: ComponentProps<typeof Primitive.Sub>) {
  return <Primitive.Sub {...props} />
}

interface SubTriggerProps extends ComponentProps<typeof Primitive.SubTrigger> {
  inset?: boolean
}

export function DropdownMenuSubTrigger({ inset = false, className, children, ...rest }: SubTriggerProps) {
  return (
    <Primitive.SubTrigger
      data-slot="dropdown-menu-sub-trigger"
      data-inset={inset}
      className={cn(menuItemVariants({ inset }), openSubTriggerLook, className)}
      {...mergeUiProps(rest, 'part:dropdown-menu-sub-trigger')}
    >
      {children}
      <ChevronRightIcon size={16} aria-hidden className="ml-auto" />
    </Primitive.SubTrigger>
  )
}

export function DropdownMenuSubContent({
  className,
  style,
  ...rest
}: ComponentProps<typeof Primitive.SubContent>) {
  const level = useLayer(layers.menu)
  return (
    <Primitive.SubContent
      data-slot="dropdown-menu-sub-content"
      {...submenuPlace}
      className={cn(menuPanelLook, panelRoom, className)}
      {...mergeUiProps(rest, 'part:dropdown-menu-sub-content')}
      style={{ zIndex: level, ...style }}
    />
  )
}
