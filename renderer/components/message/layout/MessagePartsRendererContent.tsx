import { getTopLevelPartEntries, isHiddenPart, type MessagePart, type PartEntry } from '@shared/data/message'
import { memo } from 'react'
import { useTranslation } from 'react-i18next'

import { getEntryKey, groupPartEntries } from '../parts/entries'
import { isAwaitingApproval, isReportArtifactsPart } from '../parts/kinds'
import { MessageContentEntryView } from '../parts/MessageContentEntryView'
import { isPotentiallyVisibleEntry } from '../parts/partViews'
import type { PartRenderOptions, ShownMessage } from '../parts/types'
import { MessageReportArtifacts } from '../tools/views/MessageReportArtifacts'
import { getEndText } from './endText'
import { MessageProcess } from './MessageProcess'
import { PlaceholderBlock } from './PlaceholderBlock'
import { getProcessingPlaceholderStatus } from './placeholderStatus'
import {
  entriesOfItem,
  findOpenTextTailIndex,
  isProcessContent,
  type LiveLayoutItem,
  projectCompletedMessageParts,
  projectLiveMessageParts,
} from './projection'
import { useMinimumDisplayDuration } from './useMinimumDisplayDuration'

interface MessagePartsRendererContentProps {
  message: ShownMessage
  messageParts: readonly MessagePart[]
  collapseCompletedToolHistory: boolean
  isActiveTurnProcessing: boolean
  isStreamLive: boolean
}

const COMING: PartRenderOptions = { enableAnimation: true }
const SETTLED: PartRenderOptions = { enableAnimation: false, settleActiveTools: true }

/** A message from its first sign of life to its end: the work on it, the answer, and what is being done now. */
export const MessagePartsRendererContent = memo(function MessagePartsRendererContent({
  message,
  messageParts,
  collapseCompletedToolHistory,
  isActiveTurnProcessing,
  isStreamLive,
}: MessagePartsRendererContentProps) {
  const { t } = useTranslation()
  const entries = getTopLevelPartEntries(messageParts)
  const layout = isActiveTurnProcessing ? layOutRunning(entries) : layOutFinished(entries)
  const { process, answer } = collapseCompletedToolHistory ? layout : unfold(layout)
  const reports = entries.filter(({ part }) => isReportArtifactsPart(part))
  const hasAnswer = answer.some(isPotentiallyVisibleEntry) || reports.length > 0

  const latest = entries.findLast(({ part }) => !isHiddenPart(part))
  const isAnswering = latest !== undefined && answer.includes(latest) && isPotentiallyVisibleEntry(latest)
  const status = useMinimumDisplayDuration(getProcessingPlaceholderStatus(entries), STATUS_DISPLAY)
  const shownStatus = isStreamLive && !isAnswering ? status : undefined

  const openTail = isStreamLive ? findOpenTextTailIndex(entries) : undefined
  const endText = !isActiveTurnProcessing && !hasAnswer && getEndText(message, messageParts)
  return (
    <div data-ui="chat.message-content" className="flex min-w-0 flex-col gap-3">
      {process.length > 0 && (
        <MessageProcess
          items={process}
          message={message}
          isActive={isActiveTurnProcessing}
          isStreamLive={isStreamLive}
          isLatest={!hasAnswer}
          status={hasAnswer ? undefined : shownStatus}
        />
      )}
      {groupPartEntries(answer).map((entry) => (
        <MessageContentEntryView
          key={getEntryKey(entry)}
          entry={entry}
          message={message}
          isStreaming={getEntryKey(entry) === openTail}
          renderOptions={isActiveTurnProcessing ? COMING : SETTLED}
        />
      ))}
      {reports.length > 0 && <MessageReportArtifacts entries={reports} />}
      {(hasAnswer || process.length === 0) && (
        <PlaceholderBlock isProcessing={shownStatus !== undefined} status={shownStatus} />
      )}
      {endText && <p className="text-sm text-muted-foreground">{t(endText)}</p>}
    </div>
  )
})

const STATUS_DISPLAY = {
  enabled: true,
  getKey: (status: string) => status,
  minimumDurationMs: 400,
  // The first word of a model is news.
  shouldBypass: (displayed: string) => displayed === 'preparing',
}

interface Layout {
  process: readonly LiveLayoutItem[]
  answer: readonly PartEntry[]
}

/** All of it in the order in which it came. */
const unfold = ({ process, answer }: Layout): Layout => ({
  process: [],
  answer: inOrder([...process.flatMap(entriesOfItem), ...answer]),
})

const inOrder = (entries: readonly PartEntry[]) => entries.toSorted((a, b) => a.index - b.index)

const needsUser = (entry: PartEntry) => isAwaitingApproval(entry.part)

/** Everything up to the latest step is work; questions to the user stay in sight. */
function layOutRunning(entries: readonly PartEntry[]): Layout {
  const items = projectLiveMessageParts(entries)
  const end = items.findLastIndex(({ kind }) => kind === 'process') + 1
  const isWork = (item: LiveLayoutItem, position: number) =>
    position < end && !entriesOfItem(item).some(needsUser)
  return {
    process: items.filter(isWork),
    answer: items.filter((item, position) => !isWork(item, position)).flatMap(entriesOfItem),
  }
}

function layOutFinished(entries: readonly PartEntry[]): Layout {
  const { historyEntries, resultEntries } = projectCompletedMessageParts(entries)
  const work = historyEntries.filter((entry) => !needsUser(entry))
  const layout: Layout = {
    process: work[0] ? [{ kind: 'process', key: work[0].index, entries: work }] : [],
    answer: inOrder([...historyEntries.filter(needsUser), ...resultEntries]),
  }
  return work.some(isProcessContent) ? layout : unfold(layout)
}
