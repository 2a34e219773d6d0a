import type { McpServerLogEntry } from '@shared/ipc/mcp'
import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { cn } from '@renderer/components/kit'
import { formatClock } from '@renderer/i18n/formats'
import { ipcApi } from '@renderer/services/ipcApi'
import { loggerService } from '@renderer/services/LoggerService'

import { mapLogLevelClass, mergeServerLogs } from './logEntries'

const logger = loggerService.withContext('McpSettings')

/** People who look at this wait for something to happen. */
const REFRESH_MS = 2000

/** What happened to the server lately, the newest at the end. */
export function ServerLogs({ serverId }: { serverId: string }) {
  const { t } = useTranslation()
  const [logs, setLogs] = useState<readonly McpServerLogEntry[]>([])
  useEffect(() => {
    let timer: number
    let isCurrent = true
    // The next question waits for the answer, so that none comes late.
    const fetchServerLogs = async () => {
      try {
        const history = await ipcApi.request('mcp.server.get_logs', { serverId })
        if (isCurrent) setLogs((shown) => mergeServerLogs(history, shown))
      } catch (error) {
        logger.warn('Failed to load server logs', error)
      }
      if (isCurrent) timer = window.setTimeout(() => void fetchServerLogs(), REFRESH_MS)
    }
    void fetchServerLogs()
    return () => {
      isCurrent = false
      window.clearTimeout(timer)
    }
  }, [serverId])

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
