import type { ComponentProps, MouseEvent } from 'react'

import { Button, type ButtonProps } from '../button/Button'
import { cn } from '../classes'
import { mergeUiProps } from '../uiProps'

const CONTROL = 'input-group-control'

const groupSizes = { sm: 'h-8 text-sm', default: 'h-9 text-base' }

export interface InputGroupProps extends ComponentProps<'div'> {
  size?: keyof typeof groupSizes
  'data-disabled'?: boolean | 'true'
}

/** One border around an input and the icons, texts or buttons before and after it. */
export function InputGroup({ size = 'default', className, ...rest }: InputGroupProps) {
  return (
    <div
      data-slot="input-group"
      data-size={size}
      role="group"
      className={cn(
        'group/input-group flex w-full min-w-0 items-center rounded-lg border border-input bg-field shadow-xs',
        'transition-[border-color,box-shadow]',
        'has-[[data-slot=input-group-control]:focus-visible]:border-primary',
        'has-[[data-slot=input-group-control]:focus-visible]:ring-3 has-[[data-slot=input-group-control]:focus-visible]:ring-primary/20',
        'has-[[data-slot=input-group-control][aria-invalid=true]]:border-destructive',
        'has-[[data-slot=input-group-control][aria-invalid=true]]:ring-3 has-[[data-slot=input-group-control][aria-invalid=true]]:ring-destructive/20',
        'data-[disabled=true]:*:opacity-50',
        groupSizes[size],
        className,
      )}
      {...mergeUiProps(rest, 'ui.input-group part:input-group')}
    />
  )
}

interface InputGroupAddonProps extends ComponentProps<'div'> {
  align?: 'inline-start' | 'inline-end'
}

function focusControl(event: MouseEvent<HTMLElement>): void {
  if ((event.target as Element).closest('button, input, a')) return
  event.currentTarget.parentElement?.querySelector<HTMLElement>(`[data-slot=${CONTROL}]`)?.focus()
}

export function InputGroupAddon({
  align = 'inline-start',
  className,
  onClick,
  ...rest
}: InputGroupAddonProps) {
  return (
    <div
      data-slot="input-group-addon"
      data-align={align}
      className={cn(
        'flex h-full shrink-0 cursor-text items-center gap-1.5 text-icon select-none',
        '[&_svg]:pointer-events-none [&_svg[width="24"]:not([class*="size-"])]:size-4',
        align === 'inline-start' ? 'pl-2.5 has-[>button]:pl-1' : 'order-last pr-2.5 has-[>button]:pr-1',
        className,
      )}
      {...mergeUiProps(rest, 'ui.input-group-addon part:input-group-addon')}
      onClick={(event) => {
        onClick?.(event)
        focusControl(event)
      }}
    />
  )
}

export function InputGroupInput({ className, ...rest }: ComponentProps<'input'>) {
  return (
    <input
      dir="auto"
      className={cn(
        'h-full w-full min-w-0 flex-1 bg-transparent px-2.5 outline-none disabled:cursor-not-allowed',
        className,
      )}
      {...mergeUiProps(rest, 'ui.input-group-input part:input-group-input')}
      // Comes last to override the `data-slot` of form parts, because the group finds its input by it.
      data-slot={CONTROL}
    />
  )
}

interface InputGroupButtonProps extends Omit<ButtonProps, 'size'> {
  size?: 'xs' | 'icon-xs'
}

export function InputGroupButton({
  size = 'xs',
  variant = 'ghost',
  type = 'button',
  className,
  ...rest
}: InputGroupButtonProps) {
  return (
    <Button
      type={type}
      variant={variant}
      size={size === 'icon-xs' ? 'icon-sm' : 'xs'}
      className={cn(size === 'icon-xs' && 'size-6', className)}
      {...mergeUiProps(rest, 'part:input-group-button')}
    />
  )
}

export function InputGroupText({ className, ...rest }: ComponentProps<'span'>) {
  return (
    <span
      data-slot="input-group-text"
      className={cn('text-sm text-muted-foreground', className)}
      {...mergeUiProps(rest, 'ui.input-group-text part:input-group-text')}
    />
  )
}
