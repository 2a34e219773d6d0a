import { type Row, useTable } from '@tanstack/react-table'
import { ChevronRightIcon } from 'lucide-react'
import { type CSSProperties, Fragment, type KeyboardEvent, type ReactNode, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { cn } from '../classes'
import { Skeleton } from '../status/Progress'
import { Checkbox } from '../toggle/Checkbox'
import { RadioGroup, RadioGroupItem } from '../toggle/RadioGroup'
import {
  BodyCell,
  type DataTableColumn,
  type Features,
  features,
  HeadCell,
  sizeStyle,
  toCssSize,
} from './columns'
import { Table, TableBody, TableCell, TableHead, TableHeader, TableRow } from './Table'
import { NoResults } from '../text/NoResults'

type RowKey = string | number

export interface DataTableSelection<T> {
  type?: 'single' | 'multiple'
  selectedRowKeys?: readonly RowKey[]
  onChange?: (keys: RowKey[], records: T[]) => void
  columnWidth?: number | string
  getCheckboxProps?: (record: T) => { disabled?: boolean; ariaLabel?: string } | undefined
}

interface DataTableProps<T extends object> {
  columns: readonly DataTableColumn<T>[]
  data: readonly T[]
  rowKey: (keyof T & string) | ((record: T) => RowKey)
  selection?: DataTableSelection<T>
  rowClassName?: string | ((record: T, index: number) => string)
  onRowClick?: (record: T, index: number) => void
  /** The detail row under an expanded row. */
  renderExpandedRow?: (record: T, index: number) => ReactNode
  /** Default: all rows can be expanded. */
  canExpandRow?: (record: T) => boolean
  expandedRowKeys?: readonly RowKey[]
  onExpandedRowKeysChange?: (keys: RowKey[]) => void
  emptyText?: ReactNode
  loading?: boolean
  /** The rows scroll under their header beyond this height. */
  maxHeight?: number | string
}

const SELECTION_WIDTH = 44

/** A table of records with sorting, selection and expandable rows. */
export function DataTable<T extends object>({
  columns,
  data,
  rowKey,
  selection,
  rowClassName,
  onRowClick,
  renderExpandedRow,
  canExpandRow = () => true,
  expandedRowKeys,
  onExpandedRowKeysChange,
  emptyText,
  loading = false,
  maxHeight,
}: DataTableProps<T>) {
  const { t } = useTranslation()
  const [ownKeys, setOwnKeys] = useState<readonly RowKey[]>([])
  const [ownExpanded, setOwnExpanded] = useState<readonly RowKey[]>([])

  const keyOf = (record: T): RowKey =>
    typeof rowKey === 'function' ? rowKey(record) : (record[rowKey] as RowKey)
  const selectedKeys = selection?.selectedRowKeys ?? ownKeys
  const isSingle = selection?.type === 'single'

  const table = useTable({
    features,
    data,
    columns,
    getRowId: (record: T) => String(keyOf(record)),
    state: { rowSelection: Object.fromEntries(selectedKeys.map((key) => [String(key), true as const])) },
    enableMultiRowSelection: !isSingle,
    enableRowSelection: (row) => !selection?.getCheckboxProps?.(row.original)?.disabled,
    onRowSelectionChange: (updater) => {
      const before = Object.fromEntries(selectedKeys.map((key) => [String(key), true as const]))
      const after = typeof updater === 'function' ? updater(before) : updater
      // Drops the keys of records that are gone, so that no action ever affects rows that the user can't see.
      const records = data.filter((record) => after[String(keyOf(record))])
      const keys = records.map(keyOf)
      setOwnKeys(keys)
      selection?.onChange?.(keys, records)
    },
  })
  const { rows } = table.getRowModel()

  const expanded = new Set((expandedRowKeys ?? ownExpanded).map(String))
  const canExpand = renderExpandedRow && (!expandedRowKeys || onExpandedRowKeysChange)
  const toggleExpanded = (row: Row<Features, T>) => {
    const before = expandedRowKeys ?? ownExpanded
    const after = expanded.has(row.id)
      ? before.filter((key) => String(key) !== row.id)
      : [...before, keyOf(row.original)]
    setOwnExpanded(after)
    onExpandedRowKeysChange?.(after)
  }

  const columnCount = columns.length + (selection ? 1 : 0) + (canExpand ? 1 : 0)
  const selectionStyle = sizeStyle({
    width: selection?.columnWidth ?? SELECTION_WIDTH,
    maxWidth: selection?.columnWidth ?? SELECTION_WIDTH,
  })

  const renderSelector = (row: Row<Features, T>) => {
    const control = selection?.getCheckboxProps?.(row.original)
    const shared = {
      size: 'sm' as const,
      disabled: !row.getCanSelect() || control?.disabled,
      'aria-label': control?.ariaLabel ?? t('common.select_row'),
    }
    if (isSingle) return <RadioGroupItem value={row.id} {...shared} />
    return (
      <Checkbox
        checked={row.getIsSelected()}
        {...shared}
        onClick={({ shiftKey }) =>
          row.getToggleSelectedHandler()({ target: { checked: !row.getIsSelected() }, shiftKey })
        }
      />
    )
  }

  const renderRow = (row: Row<Features, T>, index: number) => (
    <Fragment key={row.id}>
      <TableRow
        data-state={selection && row.getIsSelected() ? 'selected' : undefined}
        className={cn(
          'hover:bg-accent data-[state=selected]:bg-selected',
          onRowClick && 'cursor-pointer',
          typeof rowClassName === 'function' ? rowClassName(row.original, index) : rowClassName,
        )}
        {...(onRowClick && clickable(() => onRowClick(row.original, index)))}
      >
        {selection && (
          <TableCell className="text-center" style={selectionStyle}>
            {/* A click here selects the row and doesn't open it. */}
            <span
              data-ui="ui.data-table"
              className="flex items-center justify-center"
              onClick={(event) => event.stopPropagation()}
            >
              {renderSelector(row)}
            </span>
          </TableCell>
        )}
        {canExpand && (
          <TableCell className="w-9 pr-0">
            {canExpandRow(row.original) && (
              <button
                type="button"
                aria-expanded={expanded.has(row.id)}
                aria-label={t(expanded.has(row.id) ? 'common.collapse' : 'common.expand')}
                className="flex size-6 items-center justify-center rounded-md text-icon transition-colors hover:text-foreground"
                onClick={(event) => {
                  event.stopPropagation()
                  toggleExpanded(row)
                }}
              >
                <ChevronRightIcon
                  size={16}
                  aria-hidden
                  className={cn('transition-transform', expanded.has(row.id) && 'rotate-90')}
                />
              </button>
            )}
          </TableCell>
        )}
        {row.getAllCells().map((cell) => (
          <BodyCell key={cell.id} cell={cell} />
        ))}
      </TableRow>
      {renderExpandedRow && expanded.has(row.id) && (
        <TableRow className="bg-muted/40 hover:bg-muted/40">
          <TableCell colSpan={columnCount}>
            <div className="w-full overflow-hidden [&_table]:w-full [&_table]:table-fixed [&_td]:wrap-anywhere [&_td]:whitespace-normal">
              {renderExpandedRow(row.original, index)}
            </div>
          </TableCell>
        </TableRow>
      )}
    </Fragment>
  )

  const body = (
    <div
      data-ui="ui.data-table"
      className="w-full overflow-hidden rounded-xl border bg-card shadow-xs *:data-[slot=table-container]:max-h-(--table-height)"
      style={{ '--table-height': toCssSize(maxHeight) } as CSSProperties}
    >
      <Table aria-busy={loading}>
        <TableHeader className="sticky top-0 z-10 bg-card">
          {table.getHeaderGroups().map((group) => (
            <TableRow key={group.id} className="hover:bg-transparent">
              {selection && (
                <TableHead className="h-10 text-center" style={selectionStyle}>
                  {!isSingle && (
                    <span className="flex items-center justify-center">
                      <Checkbox
                        size="sm"
                        aria-label={t('common.select_all_rows')}
                        disabled={rows.length === 0}
                        checked={
                          table.getIsAllRowsSelected() || (table.getIsSomeRowsSelected() && 'indeterminate')
                        }
                        onCheckedChange={(checked) => table.toggleAllRowsSelected(checked === true)}
                      />
                    </span>
                  )}
                </TableHead>
              )}
              {canExpand && (
                <TableHead className="h-10 w-9">
                  <span className="sr-only">{t('common.actions')}</span>
                </TableHead>
              )}
              {group.headers.map((header) => (
                <HeadCell key={header.id} header={header} />
              ))}
            </TableRow>
          ))}
        </TableHeader>
        <TableBody>
          {rows.map(renderRow)}
          {rows.length === 0 && (
            <TableRow className="hover:bg-transparent">
              <TableCell colSpan={columnCount} className="h-24 text-center text-sm text-muted-foreground">
                {loading ? <LoadingRows /> : (emptyText ?? <NoResults />)}
              </TableCell>
            </TableRow>
          )}
        </TableBody>
      </Table>
    </div>
  )
  if (!isSingle) return body
  return (
    <RadioGroup
      className="contents"
      value={selectedKeys[0] === undefined ? '' : String(selectedKeys[0])}
      onValueChange={(id) => table.setRowSelection({ [id]: true })}
    >
      {body}
    </RadioGroup>
  )
}

function LoadingRows() {
  return (
    <div className="grid gap-3">
      {[100, 80, 90].map((width) => (
        <Skeleton key={width} className="h-4" style={{ width: `${width}%` }} />
      ))}
    </div>
  )
}

/** Props that make a row clickable, also with the Enter key. */
function clickable(onClick: () => void) {
  return {
    tabIndex: 0,
    onClick,
    onKeyDown: (event: KeyboardEvent) => {
      if (event.key === 'Enter' && event.target === event.currentTarget) onClick()
    },
  }
}
