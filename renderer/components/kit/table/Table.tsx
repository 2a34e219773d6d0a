import type { ComponentProps } from 'react'

import { cn } from '../classes'
import { mergeUiProps } from '../uiProps'

export function Table({ className, ...rest }: ComponentProps<'table'>) {
  return (
    <div
      data-ui="ui.table.table-container part:table-container"
      data-slot="table-container"
      className="relative w-full overflow-auto"
    >
      <table
        data-slot="table"
        className={cn('w-full caption-bottom text-sm', className)}
        {...mergeUiProps(rest, 'ui.table part:table')}
      />
    </div>
  )
}

export function TableHeader({ className, ...rest }: ComponentProps<'thead'>) {
  return (
    <thead
      data-slot="table-header"
      className={cn('[&_tr]:border-b', className)}
      {...mergeUiProps(rest, 'ui.table-header part:table-header')}
    />
  )
}

export function TableBody({ className, ...rest }: ComponentProps<'tbody'>) {
  return (
    <tbody
      data-slot="table-body"
      className={cn('[&_tr:last-child]:border-0', className)}
      {...mergeUiProps(rest, 'ui.table-body part:table-body')}
    />
  )
}

export function TableRow({ className, ...rest }: ComponentProps<'tr'>) {
  return (
    <tr
      data-slot="table-row"
      className={cn('border-b transition-colors hover:bg-muted/50 data-[state=selected]:bg-muted', className)}
      {...mergeUiProps(rest, 'ui.table-row part:table-row')}
    />
  )
}

export function TableHead({ className, ...rest }: ComponentProps<'th'>) {
  return (
    <th
      scope="col"
      data-slot="table-head"
      className={cn(
        'h-9 px-3 text-left align-middle font-medium whitespace-nowrap text-muted-foreground',
        className,
      )}
      {...mergeUiProps(rest, 'ui.table-head part:table-head')}
    />
  )
}

export function TableCell({ className, ...rest }: ComponentProps<'td'>) {
  return (
    <td
      data-slot="table-cell"
      className={cn('px-3 py-2 align-middle', className)}
      {...mergeUiProps(rest, 'ui.table-cell part:table-cell')}
    />
  )
}
