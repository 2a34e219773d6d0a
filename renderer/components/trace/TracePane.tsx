import type { SpanEntity } from '@shared/ai/spanEntity'
import { ChevronRightIcon, RefreshCwIcon } from 'lucide-react'
import { useEffect, useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { useTopicStreamSlice } from '@renderer/hooks/topics'
import { useIpcQuery } from '@renderer/hooks/useIpcQuery'
import { labelled } from '@renderer/i18n/formats'

import { ReadFailure } from '../error/ReadFailure'
import { Button, cn, Scrollbar, Tabs, TabsList, TabsTrigger } from '../kit'
import { CodeViewer } from '../message/code/CodeViewer'
import { presentSpan } from './presenters'
import { buildTraceRows, convertTime, formatDate, formatTabData, type TraceRow } from './spans'

const NONE: readonly never[] = []
/** The program of an agent collects what it has done for five seconds before it tells. */
const TOLD_AFTER_MS = 6000

interface TracePaneProps {
  topicId: string
  /** Absent: nothing was recorded yet. */
  traceId: string | null | undefined
}

/** The model calls of a conversation on one time line, for developers. */
export function TracePane({ topicId, traceId }: TracePaneProps) {
  const { t } = useTranslation()
  const [selectedId, setSelectedId] = useState<string>()
  const [foldedIds, setFoldedIds] = useState<ReadonlySet<string>>(() => new Set())
  const {
    data: spans = NONE,
    error,
    refetch: reload,
  } = useIpcQuery('ai.trace.get_spans', { topicId, traceId: traceId! }, { enabled: Boolean(traceId) })
  const status = useTopicStreamSlice(topicId, (turn) => turn?.status)
  useEffect(() => {
    void reload()
    const timer = setTimeout(() => void reload(), TOLD_AFTER_MS)
    return () => clearTimeout(timer)
  }, [status, reload])
  const rows = useMemo(() => buildTraceRows(spans, foldedIds), [spans, foldedIds])
  const selected = spans.find(({ id }) => id === selectedId)
  const toggle = (id: string) =>
    setFoldedIds((folded) =>
      folded.has(id) ? new Set([...folded].filter((other) => other !== id)) : new Set(folded).add(id),
    )
  if (error) return <ReadFailure error={error} onRetry={reload} />
  return (
    <div data-ui="chat.trace-pane" className="flex h-full flex-col gap-2 px-3 pb-3">
      <Button variant="ghost" size="sm" className="self-end" onClick={() => void reload()}>
        <RefreshCwIcon aria-hidden />
        {t('common.refresh')}
      </Button>
      {rows.length === 0 && <p className="px-1 text-sm text-muted-foreground">{t('trace.empty')}</p>}
      <Scrollbar className="min-h-0 flex-1">
        {rows.map((row) => (
          <TraceTreeRow
            key={row.span.id}
            row={row}
            isSelected={row.span.id === selectedId}
            isFolded={foldedIds.has(row.span.id)}
            onSelect={() => setSelectedId(row.span.id === selectedId ? undefined : row.span.id)}
            onToggle={() => toggle(row.span.id)}
          />
        ))}
      </Scrollbar>
      {selected && <SpanDetails key={selected.id} span={selected} />}
    </div>
  )
}

interface TraceTreeRowProps {
  row: TraceRow
  isSelected: boolean
  isFolded: boolean
  onSelect: () => void
  onToggle: () => void
}

function TraceTreeRow({ row, isSelected, isFolded, onSelect, onToggle }: TraceTreeRowProps) {
  const { t } = useTranslation()
  const { span, depth, start, percent, duration, hasChildren } = row
  return (
    <div
      data-ui="chat.trace-tree"
      className={cn(
        'flex items-center gap-1 border-b border-border-subtle pr-2 text-xs hover:bg-secondary',
        isSelected && 'bg-secondary',
      )}
      style={{ paddingLeft: `${depth * 12}px` }}
    >
      <button
        type="button"
        aria-label={labelled(t('trace.toggle'), span.name)}
        aria-expanded={!isFolded}
        className={cn('rounded-sm p-0.5 text-icon', !hasChildren && 'invisible')}
        onClick={onToggle}
      >
        <ChevronRightIcon aria-hidden size={12} className={cn(!isFolded && 'rotate-90')} />
      </button>
      <button
        type="button"
        data-ui="chat.trace-tree.button"
        aria-pressed={isSelected}
        className="flex min-w-0 flex-1 items-center gap-2 py-1.5 text-left"
        onClick={onSelect}
      >
        <span className={cn('min-w-0 flex-1 truncate', span.status === 'ERROR' && 'text-destructive')}>
          {span.name}
        </span>
        <span className="text-muted-foreground tabular-nums">{convertTime(duration)}</span>
        <span
          aria-hidden
          data-ui="chat.progress-bar"
          className="h-1.5 w-16 shrink-0 overflow-hidden rounded-full bg-secondary"
        >
          <span
            className="block h-full rounded-full bg-success transition-[width] duration-300"
            style={{ marginLeft: `${Math.min(start, 95)}%`, width: `${Math.max(percent, 5)}%` }}
          />
        </span>
      </button>
    </div>
  )
}

function SpanDetails({ span }: { span: SpanEntity }) {
  const { t } = useTranslation()
  const { rows, tabs } = presentSpan(span, t)
  const [tab, setTab] = useState(tabs[0]!.value)
  const times = [
    { label: t('trace.startTime'), value: formatDate(span.startTime) },
    { label: t('trace.endTime'), value: formatDate(span.endTime) },
  ]
  return (
    <div className="flex h-1/2 shrink-0 flex-col gap-2 border-t pt-2 text-xs">
      <dl className="flex flex-col gap-1">
        {[...rows, ...times].map(({ label, value, ...row }) => (
          <div key={label} className="flex gap-3">
            <dt className="w-24 shrink-0 text-muted-foreground">{label}</dt>
            <dd className="min-w-0 flex-1 wrap-anywhere select-text">
              {'content' in row ? row.content : value}
            </dd>
          </div>
        ))}
      </dl>
      <Tabs variant="line" value={tab} onValueChange={setTab}>
        <TabsList className="overflow-x-auto [scrollbar-width:none]">
          {tabs.map(({ value, label }) => (
            <TabsTrigger key={value} value={value} className="text-xs">
              {label}
            </TabsTrigger>
          ))}
        </TabsList>
      </Tabs>
      <div className="min-h-0 flex-1">
        <CodeViewer {...formatTabData(span, tabs, tab)} wrapped height="100%" fontSize={12} />
      </div>
    </div>
  )
}
