import { useTranslation } from 'react-i18next'

import { ReadFailure } from '@renderer/components/error/ReadFailure'
import { cn } from '@renderer/components/kit'
import { useIpcQuery } from '@renderer/hooks/useIpcQuery'
import { formatClock } from '@renderer/i18n/formats'

import { mapLogLevelClass, mergeServerLogs } from './logEntries'

/** What happened to the server lately, the newest at the end. */
export function ServerLogs({ serverId }: { serverId: string }) {
  const { t } = useTranslation()
  const {
    data: logs = [],
    error,
    refetch,
  } = useIpcQuery(
    'mcp.server.get_logs',
    { serverId },
    {
      follow: 'mcp.server.log',
      take: (shown, news) => (news.serverId === serverId ? [...mergeServerLogs(news.entries, shown)] : shown),
    },
  )

  if (error && logs.length === 0) return <ReadFailure error={error} onRetry={refetch} className="" />
  if (logs.length === 0)
    return <p className="px-4 text-sm text-muted-foreground">{t('settings.mcp.noLogs')}</p>
  return (
    <ol className="rounded-xl border bg-card px-4 py-3 font-mono text-xs leading-relaxed select-text">
      {logs.map(({ timestamp, level, source, message, data }, index) => (
        <li key={index} className="flex gap-3">
          <time className="shrink-0 text-muted-foreground">{formatClock(timestamp)}</time>
          <span className={cn('w-14 shrink-0 truncate', mapLogLevelClass(level))} title={source}>
            {level}
          </span>
          <span
            className="min-w-0 break-words whitespace-pre-wrap"
            title={data ? JSON.stringify(data) : undefined}
          >
            {message}
          </span>
        </li>
      ))}
    </ol>
  )
}
