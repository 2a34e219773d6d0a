import { useTranslation } from 'react-i18next'
import {
  type Cell,
  type ColumnDef,
  createSortedRowModel,
  flexRender,
  type Header,
  metaHelper,
  rowSelectionFeature,
  rowSortingFeature,
  sortFn_alphanumeric,
  sortFn_basic,
  sortFn_datetime,
  sortFn_text,
  tableFeatures,
} from '@tanstack/react-table'
import { ArrowDownIcon, ArrowUpIcon, ChevronsUpDownIcon } from 'lucide-react'
import type { CSSProperties } from 'react'

import { cn } from '../classes'
import { TableCell, TableHead } from './Table'

interface ColumnMeta {
  /** Pixels or a length. */
  width?: number | string | undefined
  maxWidth?: number | string | undefined
  align?: 'center' | 'right' | undefined
  /** Joins the classes of the column's cells in the body. */
  className?: string | undefined
}

export const features = tableFeatures({
  rowSelectionFeature,
  rowSortingFeature,
  sortedRowModel: createSortedRowModel(),
  sortFns: {
    alphanumeric: sortFn_alphanumeric,
    basic: sortFn_basic,
    datetime: sortFn_datetime,
    text: sortFn_text,
  },
  columnMeta: metaHelper<ColumnMeta>(),
})
export type Features = typeof features

/** A column that reads a value (`accessorKey`, `accessorFn`) sorts by it, unless `enableSorting` is false. */
export type DataTableColumn<T extends object> = ColumnDef<Features, T, unknown>

const alignments = { center: 'text-center', right: 'text-right' }

export function HeadCell<T extends object>({ header }: { header: Header<Features, T, unknown> }) {
  const { t } = useTranslation()
  const { column } = header
  const { meta } = column.columnDef
  const content = header.isPlaceholder ? null : flexRender(column.columnDef.header, header.getContext())
  // A column of buttons has a heading for screen readers only.
  if (column.columnDef.header === '') {
    return (
      <TableHead style={sizeStyle(meta)}>
        <span className="sr-only">{t('common.actions')}</span>
      </TableHead>
    )
  }
  const sorted = column.getIsSorted()
  const Arrow = sorted === 'asc' ? ArrowUpIcon : sorted === 'desc' ? ArrowDownIcon : ChevronsUpDownIcon
  return (
    <TableHead
      aria-sort={sorted ? (sorted === 'asc' ? 'ascending' : 'descending') : undefined}
      className={cn('h-10 text-xs font-semibold', meta?.align && alignments[meta.align])}
      style={sizeStyle(meta)}
    >
      {column.getCanSort() && content ? (
        <button
          type="button"
          className={cn(
            'group/sort -mx-1.5 inline-flex h-7 items-center gap-1 rounded-md px-1.5 transition-colors hover:bg-accent hover:text-foreground',
            sorted && 'text-foreground',
            // The arrow stands on the free side, so that the title lines up with its column.
            meta?.align === 'right' && 'flex-row-reverse',
          )}
          onClick={column.getToggleSortingHandler()}
        >
          {content}
          <Arrow
            size={12}
            aria-hidden
            className={cn(
              !sorted && 'opacity-0 group-hover/sort:opacity-60 group-focus-visible/sort:opacity-60',
            )}
          />
        </button>
      ) : (
        content
      )}
    </TableHead>
  )
}

export function BodyCell<T extends object>({ cell }: { cell: Cell<Features, T, unknown> }) {
  const { meta, cell: template } = cell.column.columnDef
  return (
    <TableCell
      className={cn(
        'min-w-0 font-medium wrap-anywhere *:align-middle',
        meta?.align && alignments[meta.align],
        meta?.className,
      )}
      style={sizeStyle(meta)}
    >
      {flexRender(template, cell.getContext())}
    </TableCell>
  )
}

export function toCssSize(size: number | string | undefined): string | undefined {
  return typeof size === 'number' ? `${size}px` : size
}

export function sizeStyle(meta: ColumnMeta | undefined): CSSProperties | undefined {
  if (meta?.width === undefined && meta?.maxWidth === undefined) return undefined
  return { width: toCssSize(meta.width), maxWidth: toCssSize(meta.maxWidth) }
}
