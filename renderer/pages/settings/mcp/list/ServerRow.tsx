import type { McpServerRecord } from '@shared/data/mcp'
import { TrashIcon } from 'lucide-react'
import { useTranslation } from 'react-i18next'

import { cn, IconButton, Switch } from '@renderer/components/kit'

import { useMcpServerTitle } from '@renderer/hooks/mcpServers'
import { labelled } from '@renderer/i18n/formats'

import { ServerLogo } from '../ServerLogo'
import { ServerStatus } from '../ServerStatus'
import { useServerActions } from '../useServerActions'

interface ServerRowProps {
  server: McpServerRecord
  onOpen: (id: string) => void
  /** Between it and the row above. */
  hasLine: boolean
}

export function ServerRow({ server, onOpen, hasLine }: ServerRowProps) {
  const { t } = useTranslation()
  const { switchServer, removeServer } = useServerActions()
  const title = useMcpServerTitle()(server.name)
  const removeLabel = labelled(t('common.delete'), title)
  return (
    <div className={cn('group/row flex items-center gap-3 px-4 py-2.5', hasLine && 'border-t')}>
      <button
        type="button"
        className="flex min-w-0 grow items-center gap-3 rounded-lg text-left"
        onClick={() => onOpen(server.id)}
      >
        <ServerLogo server={server} />
        <span className="flex min-w-0 flex-col gap-0.5">
          <span className="truncate text-sm" title={title}>
            {title}
          </span>
          <ServerStatus server={server} hasReason />
        </span>
      </button>
      <IconButton
        label={removeLabel}
        className="opacity-0 group-hover/row:opacity-100 focus-visible:opacity-100"
        onClick={() => void removeServer(server)}
      >
        <TrashIcon aria-hidden />
      </IconButton>
      <Switch
        size="sm"
        aria-label={title}
        checked={server.isActive}
        onCheckedChange={(isActive) => void switchServer(server, isActive)}
      />
    </div>
  )
}
