import { ArrowDownIcon, ArrowUpDownIcon, ArrowUpIcon } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'

import { getDateLocale } from '@renderer/i18n/dateLocale'
import { ReadFailure } from '@renderer/components/error/ReadFailure'
import {
  Button,
  createDurationFormatter,
  Table,
  TableBody,
  TableCell,
  TableHead,
  TableHeader,
  TableRow,
} from '@renderer/components/kit'
import { useInfiniteFlatItems, useInfiniteQuery } from '@renderer/hooks/dataApi'

import { getGenerationTokensPerSecond, type TimeRange } from './days'
import { formatCost } from './formats'
import { displayModelId, UsageModelLabel } from './usageLabels'

const ENTRY_PAGE_SIZE = 25

type Column = 'createdAt' | 'totalTokens' | 'cost' | 'timeFirstTokenMs' | 'tokensPerSecond'

/** Every single request, the newest first unless asked otherwise. */
export function UsageEntriesTable({ range }: { range: TimeRange }) {
  const { t } = useTranslation()
  const locale = getDateLocale()
  const [sort, setSort] = useState<{ column: Column; order: 'asc' | 'desc' }>({
    column: 'createdAt',
    order: 'desc',
  })
  const { pages, hasNext, loadNext, isRefreshing, error, refresh } = useInfiniteQuery('/ai-usage-records', {
    query: { ...range, sortBy: sort.column, sortOrder: sort.order },
    limit: ENTRY_PAGE_SIZE,
  })
  const records = useInfiniteFlatItems(pages)
  const onSort = (column: Column) =>
    setSort((current) => ({
      column,
      order: current.column === column && current.order === 'desc' ? 'asc' : 'desc',
    }))

  const renderSortHeader = (column: Column, caption: string, align: 'left' | 'right' = 'left') => {
    const isSorted = sort.column === column
    const SortIcon = !isSorted ? ArrowUpDownIcon : sort.order === 'asc' ? ArrowUpIcon : ArrowDownIcon
    return (
      <TableHead aria-sort={!isSorted ? 'none' : sort.order === 'asc' ? 'ascending' : 'descending'}>
        <Button
          variant="ghost"
          size="sm"
          className={align === 'right' ? '-mr-2 ml-auto flex px-2' : '-ml-2 px-2'}
          onClick={() => onSort(column)}
        >
          {caption}
          <SortIcon className="size-3" />
        </Button>
      </TableHead>
    )
  }
  const time = new Intl.DateTimeFormat(locale, { dateStyle: 'short', timeStyle: 'short' })
  const number = new Intl.NumberFormat(locale, { maximumFractionDigits: 1 })
  const duration = createDurationFormatter(locale)
  const show = (value: number | null | undefined, format: (value: number) => string) =>
    typeof value === 'number' ? format(value) : '–'
  return (
    <div className="flex flex-col gap-2">
      <Table className="text-xs">
        <TableHeader>
          <TableRow>
            {renderSortHeader('createdAt', t('settings.usage.columns.created_at'))}
            <TableHead>{t('settings.usage.columns.model')}</TableHead>
            {renderSortHeader('totalTokens', t('settings.usage.columns.total_tokens'), 'right')}
            {renderSortHeader('cost', t('settings.usage.columns.cost'), 'right')}
            {renderSortHeader('timeFirstTokenMs', t('settings.usage.columns.time_first_token'), 'right')}
            {renderSortHeader('tokensPerSecond', t('settings.usage.columns.tokens_per_second'), 'right')}
          </TableRow>
        </TableHeader>
        <TableBody>
          {records.map((record) => (
            <TableRow key={record.id}>
              <TableCell className="whitespace-nowrap">{time.format(new Date(record.createdAt))}</TableCell>
              <TableCell className="min-w-32">
                <UsageModelLabel modelId={record.modelId} providerId={record.providerId ?? ''}>
                  {record.modelName || displayModelId(record.modelId) || t('settings.usage.cards.none')}
                </UsageModelLabel>
              </TableCell>
              <TableCell className="text-right tabular-nums">
                {show(record.totalTokens, number.format)}
              </TableCell>
              <TableCell className="text-right tabular-nums">
                {show(record.cost, (cost) => formatCost(cost, record.costCurrency, locale))}
              </TableCell>
              <TableCell className="text-right tabular-nums">
                {show(record.timeFirstTokenMs, duration)}
              </TableCell>
              <TableCell className="text-right tabular-nums">
                {show(getGenerationTokensPerSecond(record), number.format)}
              </TableCell>
            </TableRow>
          ))}
        </TableBody>
      </Table>
      {error && <ReadFailure error={error} onRetry={refresh} className="" />}
      {hasNext && (
        <Button
          variant="outline"
          size="sm"
          className="self-center"
          disabled={isRefreshing}
          onClick={() => void loadNext()}
        >
          {t('settings.usage.load_more')}
        </Button>
      )}
    </div>
  )
}
