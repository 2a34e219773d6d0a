import { AGENT_TOOLS, resolveDisallowedTools } from '@shared/ai/agentTools'
import { useTranslation } from 'react-i18next'

import { useSharedCacheSelector } from '@renderer/hooks/useCache'

import { type CatalogItem, CatalogToggleList } from './CatalogToggleList'

interface AgentToolsFieldProps {
  disabledTools: readonly string[]
  /** The servers whose tools the agent has, too. */
  mcps: readonly string[]
  onChange: (disabledTools: string[]) => void
}

/** The single tools that can be taken from an agent. */
export function AgentToolsField({ disabledTools, mcps, onChange }: AgentToolsFieldProps) {
  const { t } = useTranslation()
  const serverTools = useSharedCacheSelector(
    mcps.map((id) => `mcp.tools.${id}` as const),
    (lists) => lists.flatMap((tools) => tools ?? []),
  )
  const items: CatalogItem[] = [
    ...AGENT_TOOLS.filter(({ exposure }) => exposure === 'user').map(({ name }) => {
      const others = disabledTools.filter((other) => other !== name)
      return {
        id: name,
        name: t(`message.tools.labels.${name[0]!.toLowerCase()}${name.slice(1)}`),
        // Without reading there is no editing.
        pickable: !resolveDisallowedTools(others).includes(name),
      }
    }),
    ...serverTools.map(({ id, name, description, serverName }) => ({
      id,
      name,
      description,
      badges: [{ label: serverName }],
    })),
  ]
  const missing = resolveDisallowedTools(disabledTools)
  const enabledIds = items.flatMap(({ id }) => (missing.includes(id) ? [] : id))
  return (
    <CatalogToggleList
      label={t('library.config.tools.single')}
      items={items}
      enabledIds={enabledIds}
      emptyLabel=""
      onChange={(ids) => {
        // What is missing for want of another tool comes back with it: only the person's own choice is kept.
        const taken = enabledIds.filter((id) => !ids.includes(id))
        onChange([...disabledTools.filter((id) => !ids.includes(id)), ...taken])
      }}
    />
  )
}
