import type { McpServerRecord } from '@shared/data/mcp'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'

import { ReadFailure } from '@renderer/components/error/ReadFailure'
import { EmptyState, ReorderableList, SearchInput, NoResults } from '@renderer/components/kit'
import { SettingsContentColumn } from '@renderer/components/settings'
import { useMcpServers } from '@renderer/hooks/mcpServers'
import { useReorder } from '@renderer/hooks/reorder'
import { tellFailure } from '@renderer/services/tellFailure'
import { useTabNavigate } from '@renderer/shell/tabs/useRoute'

import { includeKeywords } from '../servers'
import { AddServerButton } from './AddServerButton'
import { ServerRow } from './ServerRow'
import { useLinkedServers } from './useLinkedServers'

/** A list this short is seen at a glance. */
const SEARCH_FROM = 6

/** The user's servers in the user's order, and the ways to add one. */
export function ServersPage() {
  const { t } = useTranslation()
  const navigate = useTabNavigate()
  const { mcpServers, isLoading, error, refetch } = useMcpServers()
  const { applyReorderedList } = useReorder<McpServerRecord>('/mcp-servers')
  const [search, setSearch] = useState('')
  const open = (id: string) => navigate(`/settings/mcp/settings/${id}`)
  useLinkedServers()

  if (error) return <ReadFailure error={error} onRetry={refetch} />
  const shown = mcpServers.filter(({ name, description, tags = [], provider }) =>
    includeKeywords([name, description, provider, ...tags].join(' '), search),
  )
  return (
    <SettingsContentColumn
      title={t('settings.menu.mcp')}
      actions={
        <>
          {mcpServers.length >= SEARCH_FROM && (
            <div className="w-40">
              <SearchInput
                size="sm"
                value={search}
                placeholder={t('settings.mcp.search')}
                onValueChange={setSearch}
              />
            </div>
          )}
          <AddServerButton onAdded={open} />
        </>
      }
    >
      {!isLoading && mcpServers.length === 0 && (
        <EmptyState
          compact
          title={t('settings.mcp.empty')}
          description={t('settings.mcp.emptyHelp')}
          actionLabel={t('settings.mcp.menu.builtin')}
          onAction={() => navigate('/settings/mcp/builtin')}
        />
      )}
      {mcpServers.length > 0 && shown.length === 0 && (
        <p className="px-4 text-sm text-muted-foreground">
          <NoResults />
        </p>
      )}
      {shown.length > 0 && (
        <div className="rounded-xl border bg-card">
          <ReorderableList
            items={[...mcpServers]}
            visibleItems={shown}
            getId={({ id }) => id}
            nameOf={({ name }) => name}
            gap={0}
            renderItem={(server, index) => <ServerRow server={server} onOpen={open} hasLine={index > 0} />}
            onReorder={applyReorderedList}
            onReorderError={tellFailure}
          />
        </div>
      )}
    </SettingsContentColumn>
  )
}
