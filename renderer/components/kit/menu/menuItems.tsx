import { CheckIcon, ChevronRightIcon } from 'lucide-react'
import type { DropdownMenu } from 'radix-ui'
import {
  type ComponentProps,
  type PointerEvent,
  type ReactNode,
  type Ref,
  useCallback,
  useContext,
  useEffect,
  useRef,
  useState,
} from 'react'

import { attachRef } from '../attachRef'
import { cn } from '../classes'
import { layers, useLayer } from '../layers'
import { mergeUiProps } from '../uiProps'
import {
  menuItemVariants,
  menuMarkLook,
  menuPanelLook,
  menuSeparatorLook,
  openSubTriggerLook,
  submenuPlace,
} from './looks'
import { OpeningPointerUpContext } from './openingPointerUp'

type Parts = 'Item' | 'CheckboxItem' | 'ItemIndicator' | 'Separator' | 'Sub' | 'SubTrigger' | 'SubContent'
type Props<Part extends Parts> = ComponentProps<(typeof DropdownMenu)[Part]>

interface ItemProps extends Props<'Item'> {
  variant?: 'default' | 'destructive'
  /** Keeps the column of check marks free. */
  inset?: boolean
}

interface SubTriggerProps extends Props<'SubTrigger'> {
  inset?: boolean
}

export const panelRoom = {
  'context-menu':
    'max-h-(--radix-context-menu-content-available-height) origin-(--radix-context-menu-content-transform-origin)',
  'dropdown-menu':
    'max-h-(--radix-dropdown-menu-content-available-height) origin-(--radix-dropdown-menu-content-transform-origin)',
}

/** Creates the items that context and dropdown menus have in common, from the Radix parts of either. */
export function makeMenuItems(Primitive: Pick<typeof DropdownMenu, Parts>, name: keyof typeof panelRoom) {
  const mark = <P extends object>(part: string, props: P) => ({
    'data-slot': `${name}-${part}`,
    ...mergeUiProps(props, `part:${name}-${part}`),
  })
  return {
    Item: function Item({ variant = 'default', inset = false, className, ref, ...rest }: ItemProps) {
      const named = useTypedName(ref, rest.children)
      return (
        <Primitive.Item
          {...named}
          data-variant={variant}
          data-inset={inset}
          className={cn(menuItemVariants({ variant, inset }), className)}
          {...mark('item', rest)}
        />
      )
    },
    CheckboxItem: ({ className, children, ...rest }: Props<'CheckboxItem'>) => (
      <Primitive.CheckboxItem
        className={cn(menuItemVariants({ inset: true }), className)}
        {...mark('checkbox-item', rest)}
      >
        <span className={menuMarkLook}>
          <Primitive.ItemIndicator>
            <CheckIcon size={16} aria-hidden />
          </Primitive.ItemIndicator>
        </span>
        {children}
      </Primitive.CheckboxItem>
    ),
    Separator: ({ className, ...rest }: Props<'Separator'>) => (
      <Primitive.Separator className={cn(menuSeparatorLook, className)} {...mark('separator', rest)} />
    ),
    Sub: (props: Props<'Sub'>) => <Primitive.Sub {...props} />,
    SubTrigger: ({ inset = false, className, children, ...rest }: SubTriggerProps) => (
      <Primitive.SubTrigger
        data-inset={inset}
        className={cn(menuItemVariants({ inset }), openSubTriggerLook, className)}
        {...mark('sub-trigger', rest)}
      >
        {children}
        <ChevronRightIcon size={16} aria-hidden className="ml-auto" />
      </Primitive.SubTrigger>
    ),
    SubContent: function SubContent({ onPointerUpCapture, className, style, ...rest }: Props<'SubContent'>) {
      const level = useLayer(layers.menu)
      return (
        <Primitive.SubContent
          {...submenuPlace}
          className={cn(menuPanelLook, panelRoom[name], className)}
          {...mark('sub-content', rest)}
          style={{ zIndex: level, ...style }}
          onPointerUpCapture={useGuardedPointerUp(onPointerUpCapture)}
        />
      )
    },
  }
}

/** Text that finds a menu item by typing (typeahead): without the flag or emoji before a name, which nobody types. */
function useTypedName(ref: Ref<HTMLDivElement> | undefined, children: ReactNode) {
  const element = useRef<HTMLDivElement>(null)
  const [textValue, setTextValue] = useState<string>()
  useEffect(() => setTextValue(element.current?.textContent.replace(/^[^\p{L}\p{N}]+/u, '')), [children])
  const attach = useCallback(
    (node: HTMLDivElement | null) => {
      element.current = node
      return node ? attachRef(ref, node) : undefined
    },
    [ref],
  )
  return { ref: attach, textValue }
}

/** Ignores the release of the right click that opened a menu: it would select the item under the pointer. */
export function useGuardedPointerUp(
  onPointerUpCapture: ((event: PointerEvent<HTMLDivElement>) => void) | undefined,
) {
  const guard = useContext(OpeningPointerUpContext)
  return (event: PointerEvent<HTMLDivElement>) => {
    onPointerUpCapture?.(event)
    if (guard?.consumeOpeningPointerUp()) event.stopPropagation()
  }
}
