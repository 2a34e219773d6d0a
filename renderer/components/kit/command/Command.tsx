import { Command as Primitive } from 'cmdk'
import { SearchIcon } from 'lucide-react'
import type { ComponentProps } from 'react'

import { cn } from '../classes'
import { rowLook } from '../looks'
import { mergeUiProps } from '../uiProps'

/** A searchable list with arrow key navigation (command palette). */
export function Command({ className, ...rest }: ComponentProps<typeof Primitive>) {
  return (
    <Primitive
      data-slot="command"
      className={cn(
        'flex w-full flex-col overflow-hidden rounded-[inherit]',
        // The label names the list for screen readers even when hidden. cmdk only moves it out of view, which would
        // lengthen the page.
        '*:[[cmdk-label]]:hidden',
        className,
      )}
      {...mergeUiProps(rest, 'part:command')}
    />
  )
}

export function CommandInput({ className, ...rest }: ComponentProps<typeof Primitive.Input>) {
  return (
    <div
      data-ui="ui.command-input.command-input-wrapper part:command-input-wrapper"
      data-slot="command-input-wrapper"
      className="flex h-9 shrink-0 items-center gap-2 border-b px-3"
    >
      <SearchIcon size={16} aria-hidden className="shrink-0 opacity-50" />
      <Primitive.Input
        data-slot="command-input"
        className={cn(
          'h-full w-full bg-transparent text-sm outline-none disabled:cursor-not-allowed disabled:opacity-50',
          className,
        )}
        {...mergeUiProps(rest, 'part:command-input')}
      />
    </div>
  )
}

export function CommandList({ className, ...rest }: ComponentProps<typeof Primitive.List>) {
  return (
    <Primitive.List
      data-slot="command-list"
      className={cn('max-h-72 scroll-py-1 overflow-x-hidden overflow-y-auto p-1', className)}
      {...mergeUiProps(rest, 'part:command-list')}
    />
  )
}

export function CommandEmpty({ className, ...rest }: ComponentProps<typeof Primitive.Empty>) {
  return (
    <Primitive.Empty
      data-slot="command-empty"
      className={cn('px-2 py-4 text-center text-sm text-muted-foreground', className)}
      {...mergeUiProps(rest, 'part:command-empty')}
    />
  )
}

export function CommandGroup({ className, ...rest }: ComponentProps<typeof Primitive.Group>) {
  return (
    <Primitive.Group
      data-slot="command-group"
      className={cn(
        'not-first:mt-1 [&_[cmdk-group-heading]]:px-2 [&_[cmdk-group-heading]]:py-1 [&_[cmdk-group-heading]]:text-xs [&_[cmdk-group-heading]]:text-muted-foreground',
        className,
      )}
      {...mergeUiProps(rest, 'part:command-group')}
    />
  )
}

export function CommandItem({ className, ...rest }: ComponentProps<typeof Primitive.Item>) {
  return (
    <Primitive.Item
      data-slot="command-item"
      className={cn(rowLook, className)}
      {...mergeUiProps(rest, 'part:command-item')}
    />
  )
}
