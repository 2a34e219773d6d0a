import { isToolUIPart, type PartEntry, readZentriMeta } from '@shared/data/message'
import { memo, type ReactNode, useMemo } from 'react'
import { useTranslation } from 'react-i18next'

import { useMessageRenderConfig } from '@renderer/components/message-list'
import { shallowEqual } from '@renderer/hooks/useCache'

import { Disclosure } from '../parts/disclosure/Disclosure'
import { usePlaceholderElapsedMs, withElapsed } from '../parts/elapsed'
import { getPartId } from '../parts/entries'
import { useThinkingPreview } from '../parts/thinking/useThinkingPreview'
import type { PartRenderOptions, ShownMessage } from '../parts/types'
import { getToolResponse } from '../tools/partResponses'
import { UndoneCalls } from '../tools/pieces/UndoneCalls'
import type { ToolResponse } from '../tools/toolResponse'
import { getApprovalWaitDurationMs } from './approvalWait'
import { NestedHistory } from './NestedHistory'
import { PlaceholderBlock } from './PlaceholderBlock'
import type { PlaceholderStatus } from './placeholderStatus'
import { areLiveLayoutItemsEqual, entriesOfItem, type LiveLayoutItem } from './projection'

interface MessageProcessProps {
  items: readonly LiveLayoutItem[]
  message: ShownMessage
  /** The turn goes on, perhaps waiting for the user. */
  isActive: boolean
  /** Pieces are coming. */
  isStreamLive: boolean
  /** Nothing of the answer has come after these steps. */
  isLatest: boolean
  /** Shown in the same line. */
  status?: PlaceholderStatus
}

/**
 * The work that led to an answer, folded into one line above it. It is the same line during the turn and afterwards, so
 * that nothing moves and nothing closes when the answer is complete.
 */
export const MessageProcess = memo(function MessageProcess({
  items,
  message,
  isActive,
  isStreamLive,
  isLatest,
  status,
}: MessageProcessProps) {
  const entries = items.flatMap(entriesOfItem)
  const hasTools = entries.some(({ part }) => isToolUIPart(part))
  const options = useMemo(
    (): PartRenderOptions => ({
      settleActiveTools: !isActive,
      settleStreamingReasoning: !isStreamLive,
      reasoningDisplay: hasTools ? 'disclosure' : undefined,
    }),
    [isActive, isStreamLive, hasTools],
  )
  return (
    <MessageProcessGroup
      header={
        isActive ? (
          <ActiveProcessHeader createdAt={message.createdAt} />
        ) : (
          <FinishedProcessHeader entries={entries} message={message} />
        )
      }
      aside={status && <ProcessStatus status={status} latest={entries.at(-1)!} />}
      closedAside={!isActive && <UndoneCalls calls={getCalls(entries, message)} />}
    >
      <NestedHistory
        entries={entries}
        message={message}
        options={options}
        isRunning={isStreamLive && isLatest}
      />
    </MessageProcessGroup>
  )
}, isSameProcess)

function isSameProcess(
  { items: previous, ...before }: MessageProcessProps,
  { items: next, ...now }: MessageProcessProps,
): boolean {
  return areLiveLayoutItemsEqual(previous, next) && shallowEqual(before, now)
}

interface MessageProcessGroupProps {
  header: ReactNode
  aside?: ReactNode
  closedAside?: ReactNode
  children: ReactNode
}

function MessageProcessGroup({ header, aside, closedAside, children }: MessageProcessGroupProps) {
  const { thoughtAutoCollapse } = useMessageRenderConfig()
  return (
    <Disclosure
      id="process"
      isOpenAtFirst={!thoughtAutoCollapse}
      summary={header}
      aside={aside}
      closedAside={closedAside}
      contentClassName="ml-0.5 border-l py-1 pl-4"
      data-ui="chat.message-process-group"
    >
      {children}
    </Disclosure>
  )
}

/** "Processing · 12s" */
function ActiveProcessHeader({ createdAt }: { createdAt: string }) {
  const { t } = useTranslation()
  const elapsed = usePlaceholderElapsedMs(true, createdAt, 1000)
  const summary = t('message.processing').replace(/(?:\.\.\.|…)\s*$/, '')
  return <ProcessSummary summary={summary} elapsedMs={elapsed} />
}

/** "3 tool calls · 25s", or "Reasoning · 7s" when there was nothing else. */
function FinishedProcessHeader({
  entries,
  message,
}: {
  entries: readonly PartEntry[]
  message: ShownMessage
}) {
  const { t } = useTranslation()
  const toolCount = entries.filter(({ part }) => isToolUIPart(part)).length
  return toolCount > 0 ? (
    <ProcessSummary
      summary={t('message.tools.groupHeader', { count: toolCount })}
      elapsedMs={getRunTime(message)}
    />
  ) : (
    <ProcessSummary summary={t('common.reasoning_content')} elapsedMs={getThinkingTime(entries)} />
  )
}

const getCalls = (entries: readonly PartEntry[], { id }: ShownMessage): ToolResponse[] =>
  entries.flatMap(({ part, index }) =>
    isToolUIPart(part) ? getToolResponse(part, getPartId(id, index), true) : [],
  )

function getRunTime({ stats }: ShownMessage): number {
  const timing = stats?.runtimeTiming
  if (timing?.completedAt === undefined) return 0
  return timing.completedAt - timing.startedAt - getApprovalWaitDurationMs(timing)
}

const getThinkingTime = (entries: readonly PartEntry[]): number =>
  entries.reduce(
    (total, { part }) => total + ((part.type === 'reasoning' && readZentriMeta(part)?.thinkingMs) || 0),
    0,
  )

/** Without the time when nobody took it. */
function ProcessSummary({ summary, elapsedMs }: { summary: string; elapsedMs: number }) {
  const { t } = useTranslation()
  return <span className="truncate tabular-nums">{withElapsed(summary, elapsedMs, t)}</span>
}

/** What is being done, and while the model thinks its latest sentence. */
function ProcessStatus({ status, latest: { part } }: { status: PlaceholderStatus; latest: PartEntry }) {
  const preview = useThinkingPreview(part.type === 'reasoning' ? part.text : '')
  return (
    <>
      <PlaceholderBlock isProcessing status={status} />
      <span className="min-w-0 flex-1 truncate text-sm text-foreground-tertiary">{preview}</span>
    </>
  )
}
