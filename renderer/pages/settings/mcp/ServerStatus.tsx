import type { McpServerRecord } from '@shared/data/mcp'
import { useTranslation } from 'react-i18next'

import { cn } from '@renderer/components/kit'
import { type McpRuntimeStatus, useMcpRuntimeStatus } from '@renderer/hooks/mcpServers'
import { useSharedCacheSelector } from '@renderer/hooks/useCache'

const dots: Record<McpRuntimeStatus['state'], string> = {
  connected: 'bg-success',
  connecting: 'animate-pulse bg-warning motion-reduce:animate-none',
  error: 'bg-destructive',
  disabled: 'bg-foreground-tertiary',
}

interface ServerStatusProps {
  server: McpServerRecord
  /** Whether it says why the server can't be reached. */
  hasReason?: boolean
}

/** Says in a few words how the server is doing. */
export function ServerStatus({ server, hasReason = false }: ServerStatusProps) {
  const { t } = useTranslation()
  const { state, lastError } = useMcpRuntimeStatus(server)
  const count = useSharedCacheSelector([`mcp.tools.${server.id}`], ([tools]) => tools?.length)
  const words = {
    connected:
      count === undefined
        ? t('settings.mcp.runtimeStatus.connected')
        : t('settings.mcp.toolCount', { count }),
    connecting: t('settings.mcp.runtimeStatus.connecting'),
    error: (hasReason && lastError) || t('settings.mcp.runtimeStatus.unavailable'),
    disabled: t('settings.mcp.runtimeStatus.disabled'),
  }
  return (
    <span className="flex min-w-0 items-center gap-1.5 text-xs text-muted-foreground">
      <span aria-hidden className={cn('size-1.5 shrink-0 rounded-full', dots[state])} />
      <span className={cn('truncate', state === 'error' && 'text-destructive')} title={lastError}>
        {words[state]}
      </span>
    </span>
  )
}
