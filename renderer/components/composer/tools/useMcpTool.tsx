import type { McpMode } from '@shared/data/assistant'
import type { McpServerRecord } from '@shared/data/mcp'
import { LoaderIcon, SettingsIcon } from 'lucide-react'
import { useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { McpLogo } from '@renderer/components/kit'
import { useMcpServers, useMcpServerTitle } from '@renderer/hooks/mcpServers'
import { useSharedCacheValue } from '@renderer/hooks/useCache'
import { EVENT_NAMES, EventEmitter } from '@renderer/services/EventEmitter'
import { tellFailure } from '@renderer/services/tellFailure'

import type { ComposerTool } from '../panel/items'

interface McpToolOptions {
  /** Whose servers they are; nobody's can't be changed. */
  owner?: { kind: 'assistant' | 'agent'; id: string }
  mode: McpMode
  serverIds: readonly string[]
  onChange: (serverIds: string[]) => Promise<unknown>
}

/** The MCP servers whose tools the model gets, and how they are doing. */
export function useMcpTool({ owner, mode, serverIds, onChange }: McpToolOptions): ComposerTool {
  const { t } = useTranslation()
  const { mcpServers } = useMcpServers()
  const getTitle = useMcpServerTitle()
  const [savingId, setSavingId] = useState<string>()
  const ownerKind = owner?.kind
  const ownerId = owner?.id
  return useMemo(() => {
    const toggle = async (id: string, isBound: boolean) => {
      setSavingId(id)
      try {
        await onChange(isBound ? serverIds.filter((other) => other !== id) : [...serverIds, id])
      } catch (error) {
        tellFailure(error)
      }
      setSavingId(undefined)
    }
    const toItem = (server: McpServerRecord): ComposerTool => {
      const { id, name, description = '', isActive } = server
      const isBound = serverIds.includes(id)
      return {
        id: `mcp-status:${id}`,
        label: getTitle(name),
        description: <McpStatus server={server} />,
        searchAliases: [description],
        icon: <McpLogo aria-hidden />,
        ...(mode === 'manual' && {
          isActive: isBound,
          isDisabled: savingId !== undefined || !(isActive || isBound),
          keepsPanelOpen: true,
          suffix:
            savingId === id ? (
              <span role="status" aria-label={t('common.loading')}>
                <LoaderIcon aria-hidden className="animate-spin" />
              </span>
            ) : undefined,
          run: () => void toggle(id, isBound),
        }),
      }
    }
    const servers =
      mode === 'disabled' ? [] : mcpServers.filter(({ isActive }) => mode === 'manual' || isActive)
    const emptyText = {
      disabled: t('settings.quickPanel.mcp.disabled'),
      auto: t('settings.quickPanel.mcp.autoEmpty'),
      manual:
        ownerKind === 'agent'
          ? t('settings.quickPanel.mcp.agentEmpty')
          : t('settings.quickPanel.mcp.assistantEmpty'),
    }[mode]
    const items =
      servers.length > 0
        ? servers.map(toItem)
        : [{ id: 'mcp-status:empty', label: emptyText, isDisabled: true }]
    const configure: ComposerTool = {
      id: 'mcp-status:open-config',
      label: t('settings.quickPanel.mcp.open_config'),
      icon: <SettingsIcon aria-hidden />,
      isFixedToBottom: true,
      run: () =>
        void EventEmitter.emit(EVENT_NAMES.OPEN_RESOURCE_EDIT_DIALOG, {
          kind: ownerKind,
          id: ownerId,
          initialTab: 'tools',
        }),
    }
    return {
      id: 'mcp-status',
      label: 'MCP',
      description:
        mode === 'disabled'
          ? t('library.config.basic.mcp_modes.disabled')
          : t('settings.quickPanel.mcp.description'),
      icon: <McpLogo aria-hidden />,
      items: ownerId ? [...items, configure] : items,
    }
  }, [mcpServers, mode, serverIds, onChange, savingId, ownerKind, ownerId, getTitle, t])
}

function McpStatus({ server: { id, isActive } }: { server: McpServerRecord }) {
  const { t } = useTranslation()
  const { state = 'connecting' } = useSharedCacheValue(`mcp.status.${id}`) ?? {}
  if (!isActive) return t('settings.mcp.runtimeStatus.disabled')
  return t(`settings.mcp.runtimeStatus.${state === 'error' ? 'unavailable' : state}`)
}
