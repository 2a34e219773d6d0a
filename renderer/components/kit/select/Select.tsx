import { cva } from 'class-variance-authority'
import { CheckIcon, ChevronDownIcon, ChevronUpIcon } from 'lucide-react'
import { Select as Primitive } from 'radix-ui'
import type { ComponentProps } from 'react'

import { cn } from '../classes'
import { layers, LayerScope, useLayer, usePortalContainer } from '../layers'
import { choiceLook, panelLook, rowLook } from '../looks'
import { mergeUiProps } from '../uiProps'

/** A select field for one value from a short list. */
export function Select(props: ComponentProps<typeof Primitive.Root>) {
  return <Primitive.Root {...props} />
}

const triggerLooks = cva(
  [
    choiceLook,
    'flex w-fit items-center justify-between gap-2 px-3 whitespace-nowrap select-none',
    'data-placeholder:text-muted-foreground *:data-[slot=select-value]:line-clamp-1',
  ],
  {
    variants: {
      size: { default: 'h-9', sm: 'h-8 px-2.5 text-sm' },
      state: { default: '', error: '', disabled: 'pointer-events-none' },
    },
  },
)

/** Classes of a closed select field. The border of an error overrides any border in `className`. */
export function selectTriggerClasses(
  size: 'default' | 'sm',
  state: 'default' | 'error' | 'disabled',
  className?: string,
): string {
  return cn(triggerLooks({ size, state }), className, state === 'error' && 'border-destructive')
}

export interface SelectTriggerProps extends ComponentProps<typeof Primitive.Trigger> {
  size?: 'default' | 'sm'
}

export function SelectTrigger({
  size = 'default',
  disabled,
  className,
  children,
  ...rest
}: SelectTriggerProps) {
  const hasError = rest['aria-invalid'] === true || rest['aria-invalid'] === 'true'
  const state = disabled ? 'disabled' : hasError ? 'error' : 'default'
  return (
    <Primitive.Trigger
      data-slot="select-trigger"
      data-size={size}
      disabled={disabled}
      className={selectTriggerClasses(size, state, className)}
      {...mergeUiProps(rest, 'part:select-trigger')}
    >
      {children}
      <Primitive.Icon asChild>
        <ChevronDownIcon size={16} aria-hidden className="shrink-0 opacity-50" />
      </Primitive.Icon>
    </Primitive.Trigger>
  )
}

export function SelectValue(props: ComponentProps<typeof Primitive.Value>) {
  return <Primitive.Value data-slot="select-value" {...mergeUiProps(props, 'part:select-value')} />
}

interface SelectContentProps extends ComponentProps<typeof Primitive.Content> {
  portalContainer?: HTMLElement | null
}

export function SelectContent({
  align = 'start',
  sideOffset = 4,
  portalContainer,
  className,
  style,
  children,
  onKeyDown,
  ...rest
}: SelectContentProps) {
  const provided = usePortalContainer()
  const level = useLayer(layers.overlay)
  return (
    <Primitive.Portal container={portalContainer ?? provided ?? undefined}>
      <Primitive.Content
        data-slot="select-content"
        position="popper"
        align={align}
        sideOffset={sideOffset}
        className={cn(
          panelLook,
          'max-h-[min(var(--radix-select-content-available-height),20rem)] min-w-(--radix-select-trigger-width)',
          'origin-(--radix-select-content-transform-origin) overflow-hidden',
          className,
        )}
        {...mergeUiProps(rest, 'part:select-content')}
        onKeyDown={(event) => {
          onKeyDown?.(event)
          // Otherwise the same key press would also submit a form that the selection has opened.
          if (event.key === 'Enter') event.preventDefault()
        }}
        style={{ zIndex: level, ...style }}
      >
        <LayerScope level={level}>
          <SelectScrollUpButton />
          <Primitive.Viewport className="scroll-py-1 p-1">{children}</Primitive.Viewport>
          <SelectScrollDownButton />
        </LayerScope>
      </Primitive.Content>
    </Primitive.Portal>
  )
}

export function SelectItem({ className, children, ...rest }: ComponentProps<typeof Primitive.Item>) {
  return (
    <Primitive.Item
      data-slot="select-item"
      className={cn(
        rowLook,
        'pr-8 data-[state=checked]:bg-selected data-[state=checked]:text-primary',
        className,
      )}
      // Text that finds an item by typing (typeahead): without the flag before the name of a language.
      textValue={typeof children === 'string' ? children.replace(/^[^\p{L}\p{N}]+/u, '') : undefined}
      {...mergeUiProps(rest, 'part:select-item')}
    >
      <Primitive.ItemText>{children}</Primitive.ItemText>
      <span className="absolute right-2 flex size-3.5 items-center justify-center">
        <Primitive.ItemIndicator>
          <CheckIcon size={16} aria-hidden className="text-primary" />
        </Primitive.ItemIndicator>
      </span>
    </Primitive.Item>
  )
}

export function SelectGroup(props: ComponentProps<typeof Primitive.Group>) {
  return <Primitive.Group data-slot="select-group" {...mergeUiProps(props, 'part:select-group')} />
}

export function SelectLabel({ className, ...rest }: ComponentProps<typeof Primitive.Label>) {
  return (
    <Primitive.Label
      data-slot="select-label"
      className={cn('px-2 py-1 text-xs text-muted-foreground', className)}
      {...mergeUiProps(rest, 'part:select-label')}
    />
  )
}

export function SelectSeparator({ className, ...rest }: ComponentProps<typeof Primitive.Separator>) {
  return (
    <Primitive.Separator
      data-slot="select-separator"
      className={cn('pointer-events-none -mx-1 my-1 h-px bg-border', className)}
      {...mergeUiProps(rest, 'part:select-separator')}
    />
  )
}

const scrollButtonLook = 'flex h-5 cursor-default items-center justify-center text-icon'

export function SelectScrollUpButton({
  className,
  ...rest
}: ComponentProps<typeof Primitive.ScrollUpButton>) {
  return (
    <Primitive.ScrollUpButton
      data-slot="select-scroll-up-button"
      className={cn(scrollButtonLook, className)}
      {...mergeUiProps(rest, 'part:select-scroll-up-button')}
    >
      <ChevronUpIcon size={16} aria-hidden />
    </Primitive.ScrollUpButton>
  )
}

export function SelectScrollDownButton({
  className,
  ...rest
}: ComponentProps<typeof Primitive.ScrollDownButton>) {
  return (
    <Primitive.ScrollDownButton
      data-slot="select-scroll-down-button"
      className={cn(scrollButtonLook, className)}
      {...mergeUiProps(rest, 'part:select-scroll-down-button')}
    >
      <ChevronDownIcon size={16} aria-hidden />
    </Primitive.ScrollDownButton>
  )
}
