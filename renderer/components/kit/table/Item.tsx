import { cva, type VariantProps } from 'class-variance-authority'
import { Slot } from 'radix-ui'
import type { ComponentProps } from 'react'

import { cn } from '../classes'
import { mergeUiProps } from '../uiProps'

export function ItemGroup({ className, ...rest }: ComponentProps<'div'>) {
  return (
    <div
      role="list"
      data-slot="item-group"
      className={cn('group/item-group flex flex-col', className)}
      {...mergeUiProps(rest, 'ui.item-group part:item-group')}
    />
  )
}

const itemVariants = cva(
  'flex flex-wrap items-center rounded-lg text-sm transition-colors [a&]:hover:bg-accent',
  {
    variants: {
      variant: { default: 'bg-transparent' },
      size: { default: 'gap-3 px-3 py-2.5' },
    },
  },
)

interface ItemProps extends ComponentProps<'div'> {
  variant?: NonNullable<VariantProps<typeof itemVariants>['variant']>
  size?: NonNullable<VariantProps<typeof itemVariants>['size']>
  asChild?: boolean
}

/** A row with a title, a text and whatever else the caller puts beside them. */
export function Item({
  variant = 'default',
  size = 'default',
  asChild = false,
  className,
  ...rest
}: ItemProps) {
  const Element = asChild ? Slot.Root : 'div'
  return (
    <Element
      data-slot="item"
      data-variant={variant}
      data-size={size}
      className={cn(itemVariants({ variant, size }), className)}
      {...mergeUiProps(rest, 'part:item')}
    />
  )
}

export function ItemContent({ className, ...rest }: ComponentProps<'div'>) {
  return (
    <div
      data-slot="item-content"
      className={cn('flex min-w-0 flex-1 flex-col gap-1 [&+[data-slot=item-content]]:flex-none', className)}
      {...mergeUiProps(rest, 'ui.item-content part:item-content')}
    />
  )
}

export function ItemTitle({ className, ...rest }: ComponentProps<'div'>) {
  return (
    <div
      data-slot="item-title"
      className={cn('flex w-fit items-center gap-2 text-sm font-medium', className)}
      {...mergeUiProps(rest, 'ui.item-title part:item-title')}
    />
  )
}

export function ItemDescription({ className, ...rest }: ComponentProps<'p'>) {
  return (
    <p
      data-slot="item-description"
      className={cn(
        'line-clamp-2 text-sm text-balance text-muted-foreground [&>a]:text-link [&>a]:underline [&>a]:underline-offset-4',
        className,
      )}
      {...mergeUiProps(rest, 'ui.item-description part:item-description')}
    />
  )
}
