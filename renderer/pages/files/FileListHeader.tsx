import { ChevronDownIcon, ChevronsUpDownIcon, ChevronUpIcon } from 'lucide-react'
import { useTranslation } from 'react-i18next'

import { Checkbox, cn } from '@renderer/components/kit'

import type { Sort, SortKey } from './useFiles'
import type { SelectionState } from './useFileSelection'

/** The columns of the list. In narrow places name and date are left. */
export const ROW_CLASS_NAME =
  'grid grid-cols-[28px_minmax(0,1fr)_96px_104px_160px_32px] items-center gap-2 px-2 ' +
  '@max-3xl/files:grid-cols-[28px_minmax(0,1fr)_96px_160px_32px] @max-xl/files:grid-cols-[28px_minmax(0,1fr)_32px]'
export const TYPE_CLASS_NAME = '@max-3xl/files:hidden'
export const DETAIL_CLASS_NAME = '@max-xl/files:hidden'

interface FileListHeaderProps extends Sort {
  visibleSelectionState: SelectionState
  onSelectAll: (isSelected: boolean) => void
  onSort: (field: SortKey) => void
}

export function FileListHeader({ visibleSelectionState, onSelectAll, ...sorting }: FileListHeaderProps) {
  const { t } = useTranslation()
  return (
    <div
      data-ui="files.file-list"
      role="row"
      className={cn(ROW_CLASS_NAME, 'h-9 shrink-0 overflow-hidden border-b px-4 [scrollbar-gutter:stable]')}
    >
      <span role="columnheader" className="flex justify-center">
        <Checkbox
          aria-label={t('files.select_all')}
          checked={visibleSelectionState}
          onCheckedChange={(checked) => onSelectAll(checked === true)}
        />
      </span>
      <SortHeader label={t('files.name')} field="name" {...sorting} />
      <SortHeader label={t('files.size')} field="size" className={DETAIL_CLASS_NAME} {...sorting} />
      <SortHeader label={t('files.type')} field="type" className={TYPE_CLASS_NAME} {...sorting} />
      <SortHeader
        label={t('files.modified_at')}
        field="updatedAt"
        className={DETAIL_CLASS_NAME}
        {...sorting}
      />
      <span role="columnheader" aria-label={t('common.actions')} />
    </div>
  )
}

interface SortHeaderProps extends Sort {
  label: string
  field: SortKey
  onSort: (field: SortKey) => void
  className?: string
}

function SortHeader({ label, field, sortKey, sortDir, onSort, className }: SortHeaderProps) {
  const isSorted = field === sortKey
  const Direction = sortDir === 'asc' ? ChevronUpIcon : ChevronDownIcon
  const Glyph = isSorted ? Direction : ChevronsUpDownIcon
  const direction = sortDir === 'asc' ? 'ascending' : 'descending'
  return (
    <span
      role="columnheader"
      aria-sort={isSorted ? direction : undefined}
      className={cn('flex min-w-0', className)}
    >
      <button
        type="button"
        className="flex min-w-0 items-center gap-1 rounded-sm text-xs text-muted-foreground hover:text-foreground"
        onClick={() => onSort(field)}
      >
        <span className="truncate">{label}</span>
        <Glyph size={12} aria-hidden className={cn('shrink-0', !isSorted && 'opacity-40')} />
      </button>
    </span>
  )
}
