import { type ReactNode, useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { cn, HoverCard, HoverCardContent, HoverCardTrigger } from '@renderer/components/kit'
import { useInfiniteFlatItems, useInfiniteQuery } from '@renderer/hooks/dataApi'
import { formatCount } from '@renderer/i18n/formats'

import { useMessageListActions, useMessageListState } from '../context'
import type { MessageListItem } from '../types'
import { buildLegacyViewModel, buildRuntimeViewModel, getMessageModelTokensPerSecond } from './performance'
import { PerformanceTimeline } from './PerformanceTimeline'

const LABEL =
  'rounded-sm px-1.5 text-xs whitespace-pre text-muted-foreground tabular-nums hover:text-foreground'

function useNumbers() {
  const { t, i18n } = useTranslation()
  const format = (value: number) =>
    new Intl.NumberFormat(i18n.resolvedLanguage, { maximumFractionDigits: 1 }).format(value)
  const formatMilliseconds = (ms: number) =>
    t('message.tools.placeholder.elapsed.seconds', { seconds: format(ms / 1000) })
  return { format, formatMilliseconds }
}

/** What a message took; more of it opens at the label. */
export function MessageTokens({ message }: { message: MessageListItem }) {
  const { t } = useTranslation()
  const { format } = useNumbers()
  const { locateMessage } = useMessageListActions()
  const { stats } = message
  if (!stats) return null
  const { totalTokens = (stats.inputTokens ?? 0) + (stats.outputTokens ?? 0) } = stats
  if (!totalTokens) return null
  const tokens = t('chat.message.token_details.tokens', {
    count: totalTokens,
    value: formatCount(totalTokens),
  })
  const onLocate = () => void locateMessage?.(message.id, false)
  if (message.role === 'user') {
    return (
      <button type="button" data-ui="chat.user-message-tokens" className={LABEL} onClick={onLocate}>
        {tokens}
      </button>
    )
  }
  const speed = getMessageModelTokensPerSecond(stats)
  const label = (
    <>
      <span>{tokens}</span>
      {speed && (
        <span>
          {` · ${t('chat.message.token_details.tokens_per_second_value', { value: format(speed) })}`}
        </span>
      )}
    </>
  )
  return <AssistantMessageTokens label={label} message={message} onLocate={onLocate} />
}

interface AssistantTokensProps {
  label: ReactNode
  message: MessageListItem
  onLocate: () => void
}

function AssistantMessageTokens({ label, message, onLocate }: AssistantTokensProps) {
  const [isOpen, setIsOpen] = useState(false)
  return (
    <HoverCard openDelay={200} closeDelay={100} open={isOpen} onOpenChange={setIsOpen}>
      <HoverCardTrigger asChild>
        <button
          type="button"
          // Where there is no room for the speed, it wraps and is out of sight.
          className={cn(LABEL, 'flex h-4 shrink-999 flex-wrap overflow-clip')}
          onClick={onLocate}
        >
          {label}
        </button>
      </HoverCardTrigger>
      <HoverCardContent side="top" align="end" sideOffset={8} collisionPadding={12} className="w-md">
        {isOpen && <MessageTokenDetailsCard message={message} />}
      </HoverCardContent>
    </HoverCard>
  )
}

function MessageTokenDetailsCard({ message }: { message: MessageListItem }) {
  const { t } = useTranslation()
  const { format, formatMilliseconds } = useNumbers()
  const stats = message.stats!
  const records = useUsageRecords(message)
  const [now] = useState(Date.now)
  const performance = stats.runtimeTiming
    ? buildRuntimeViewModel(stats, records, now)
    : buildLegacyViewModel(stats)
  const speed = (value: number | undefined) =>
    value && t('chat.message.token_details.tokens_per_second_value', { value: format(value) })
  const rows = [
    ['input', stats.inputTokens && format(stats.inputTokens)],
    ['output', stats.outputTokens && format(stats.outputTokens)],
    ['speed', speed(performance.modelTokensPerSecond)],
    ['end_to_end_speed', speed(performance.endToEndTokensPerSecond)],
    ['request_duration', performance.totalDurationMs && formatMilliseconds(performance.totalDurationMs)],
  ] as const
  return (
    <div className="flex flex-col gap-3 text-xs">
      <dl className="grid grid-cols-[auto_1fr] gap-x-6 gap-y-1">
        {rows.map(
          ([name, value]) =>
            Boolean(value) && (
              <div key={name} className="contents">
                <dt className="text-muted-foreground">{t(`chat.message.token_details.${name}`)}</dt>
                <dd className="text-right tabular-nums">{value}</dd>
              </div>
            ),
        )}
      </dl>
      <PerformanceTimeline performance={performance} formatMilliseconds={formatMilliseconds} />
    </div>
  )
}

/** All of them, page by page, while the card is open. */
function useUsageRecords({ id, stats }: MessageListItem) {
  const messageKind = useMessageListState((state) => state.aiUsageMessageKind) ?? 'chat'
  const { pages, hasNext, loadNext, isRefreshing } = useInfiniteQuery('/ai-usage-records', {
    query: { messageKind, messageId: id, sortBy: 'createdAt', sortOrder: 'asc' },
    limit: 200,
    enabled: stats?.runtimeTiming !== undefined,
  })
  useEffect(() => {
    if (hasNext && !isRefreshing) void loadNext()
  }, [hasNext, isRefreshing, loadNext])
  return useInfiniteFlatItems(pages)
}
