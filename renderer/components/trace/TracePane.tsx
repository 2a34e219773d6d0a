import type { SpanEntity } from '@shared/ai/spanEntity'
import { RefreshCwIcon } from 'lucide-react'
import { useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'
import useSWR from 'swr'

import { ipcApi } from '@renderer/services/ipcApi'

import { ReadFailure } from '../error/ReadFailure'
import { Button, cn, Scrollbar } from '../kit'
import { buildTraceRows, convertTime, getSpanInputs, getSpanOutputs } from './spans'

const NONE: readonly never[] = []

interface TracePaneProps {
  topicId: string
  /** Absent: nothing was recorded yet. */
  traceId: string | undefined
}

/** The model calls of a conversation on one time line, for developers. */
export function TracePane({ topicId, traceId }: TracePaneProps) {
  const { t } = useTranslation()
  const [selectedId, setSelectedId] = useState<string>()
  const {
    data: spans = NONE,
    error,
    mutate: reload,
  } = useSWR<SpanEntity[], Error>(traceId && ['trace', topicId, traceId], () =>
    ipcApi.request('ai.trace.get_spans', { topicId, traceId: traceId! }),
  )
  const rows = useMemo(() => buildTraceRows(spans), [spans])
  const selected = spans.find(({ id }) => id === selectedId)
  if (error) return <ReadFailure error={error} onRetry={() => reload()} />
  return (
    <div data-ui="chat.trace-pane" className="flex h-full flex-col gap-2 px-3 pb-3">
      <Button variant="ghost" size="sm" className="self-end" onClick={() => void reload()}>
        <RefreshCwIcon aria-hidden />
        {t('common.refresh')}
      </Button>
      {rows.length === 0 && <p className="px-1 text-sm text-muted-foreground">{t('trace.empty')}</p>}
      <Scrollbar className="min-h-0 flex-1">
        {rows.map(({ span, depth, start, percent }) => (
          <button
            key={span.id}
            type="button"
            aria-pressed={span.id === selectedId}
            className={cn(
              'flex w-full items-center gap-2 rounded-md py-1 pr-2 text-left text-xs hover:bg-secondary',
              span.id === selectedId && 'bg-secondary',
            )}
            style={{ paddingLeft: `${depth * 12 + 4}px` }}
            onClick={() => setSelectedId(span.id === selectedId ? undefined : span.id)}
          >
            <span className={cn('min-w-0 flex-1 truncate', span.status === 'ERROR' && 'text-destructive')}>
              {span.name}
            </span>
            <span className="text-muted-foreground tabular-nums">
              {convertTime(span.endTime === null ? undefined : span.endTime - span.startTime)}
            </span>
            <span aria-hidden className="relative h-1.5 w-24 shrink-0 rounded-full bg-secondary">
              <span
                className="absolute h-full min-w-0.5 rounded-full bg-info"
                style={{ left: `${start}%`, width: `${percent}%` }}
              />
            </span>
          </button>
        ))}
      </Scrollbar>
      {selected && <SpanDetails span={selected} />}
    </div>
  )
}

function SpanDetails({ span }: { span: SpanEntity }) {
  const { t } = useTranslation()
  const exception = span.status === 'ERROR' && span.events.find(({ name }) => name === 'exception')
  const parts = [
    [t('trace.inputs'), getSpanInputs(span)],
    [t('trace.outputs'), exception || getSpanOutputs(span)],
    [t('message.tools.raw'), span],
  ] as const
  return (
    <Scrollbar className="max-h-1/2 rounded-md border p-3">
      {parts.map(([label, data]) => (
        <details key={label} open={data !== span} className="text-xs">
          <summary className="cursor-pointer py-1 text-muted-foreground">{label}</summary>
          <pre className="break-words whitespace-pre-wrap">{formatData(data)}</pre>
        </details>
      ))}
    </Scrollbar>
  )
}

function formatData(data: unknown): string {
  if (typeof data !== 'string') return data === undefined ? '' : JSON.stringify(data, null, 2)
  try {
    return /^[{[]/.test(data) ? JSON.stringify(JSON.parse(data), null, 2) : data
  } catch {
    return data // It only looks like JSON.
  }
}
