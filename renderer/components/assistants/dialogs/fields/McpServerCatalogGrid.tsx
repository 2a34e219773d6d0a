import { SettingsIcon } from 'lucide-react'
import { useTranslation } from 'react-i18next'

import { useMcpServers, useMcpServerTitle } from '@renderer/hooks/mcpServers'
import { useSharedCacheSelector } from '@renderer/hooks/useCache'
import { openRoute } from '@renderer/services/openRoute'

import { Button } from '../../../kit'
import { type CatalogItem, CatalogToggleList } from './CatalogToggleList'

interface McpServerCatalogGridProps {
  enabledIds: readonly string[]
  onChange: (ids: string[]) => void
}

/** The MCP servers that an assistant or agent may use. */
export function McpServerCatalogGrid({ enabledIds, onChange }: McpServerCatalogGridProps) {
  const { t } = useTranslation()
  const { mcpServers } = useMcpServers()
  const getTitle = useMcpServerTitle()
  const states = useSharedCacheSelector(
    mcpServers.map(({ id }) => `mcp.status.${id}` as const),
    (values) => values.map((status) => status?.state),
  )
  const items = mcpServers.map(({ id, name, description, isActive }, index): CatalogItem => {
    const state = states[index] ?? (isActive ? 'connecting' : 'disabled')
    const badge = {
      connected: { label: t('settings.mcp.runtimeStatus.connected'), tone: 'success' as const },
      connecting: { label: t('settings.mcp.runtimeStatus.connecting'), tone: 'warning' as const },
      error: { label: t('settings.mcp.runtimeStatus.unavailable'), tone: 'destructive' as const },
      disabled: undefined,
    }[state]
    const badges = [
      ...(isActive ? [] : [{ label: t('library.config.tools.inactive_badge') }]),
      // Green beside a switch that is off would say both.
      ...(badge && isActive && (state !== 'connected' || enabledIds.includes(id)) ? [badge] : []),
    ]
    return { id, name: getTitle(name), description, badges, pickable: isActive }
  })
  return (
    <div data-ui="resource-catalog.mcp-server-catalog-grid">
      <CatalogToggleList
        label={t('library.config.tools.added')}
        items={items}
        enabledIds={enabledIds}
        onChange={onChange}
        emptyLabel={t('library.config.tools.empty_title')}
      />
      <div className="border-t px-2 py-1.5">
        <Button variant="ghost" size="sm" onClick={() => openRoute('/settings/mcp/servers')}>
          <SettingsIcon aria-hidden />
          {t('common.go_to_settings')}
        </Button>
      </div>
    </div>
  )
}
