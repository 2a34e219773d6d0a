import { DropdownMenu as Primitive } from 'radix-ui'
import type { ComponentProps } from 'react'

import { cn } from '../classes'
import { LEAVES_EARLY, returnKeyboard } from '../keyboardPlace'
import { layers, LayerScope, useLayer, usePortalContainer, useTabPageElement } from '../layers'
import { mergeUiProps } from '../uiProps'
import { menuItemVariants, menuMarkLook, menuPanelLook } from './looks'
import { makeMenuItems, panelRoom } from './menuItems'

/** The menu of a button. */
export function DropdownMenu(props: ComponentProps<typeof Primitive.Root>) {
  // In a tab the menu isn't modal, so that the rest of the window stays usable.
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
        className={cn(menuPanelLook, panelRoom['dropdown-menu'], className)}
        {...mergeUiProps(rest, 'part:dropdown-menu-content')}
        {...(!onCloseAutoFocus && LEAVES_EARLY)}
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

export const {
  Item: DropdownMenuItem,
  CheckboxItem: DropdownMenuCheckboxItem,
  Separator: DropdownMenuSeparator,
  Sub: DropdownMenuSub,
  SubTrigger: DropdownMenuSubTrigger,
  SubContent: DropdownMenuSubContent,
} = makeMenuItems(Primitive, 'dropdown-menu')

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
      <span className={menuMarkLook}>
        <Primitive.ItemIndicator>
          <span className="block size-2 rounded-full bg-current" />
        </Primitive.ItemIndicator>
      </span>
      {children}
    </Primitive.RadioItem>
  )
}
