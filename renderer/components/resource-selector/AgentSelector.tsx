import { useTranslation } from 'react-i18next'

import { useAgents } from '@renderer/hooks/agents'
import { usePins } from '@renderer/hooks/pins'

import { renderAgentEntityIcon } from '../entity-icon'
import type { EntitySelectorProps } from './AssistantSelector'
import { ResourceSelector } from './ResourceSelector'
import { pinnedFirst, ResourceRowActions } from './rows'

/** Chooses an agent. */
export function AgentSelector({
  value,
  onChange,
  extraItems = [],
  ...frame
}: Omit<EntitySelectorProps, 'canCreate'>) {
  const { t } = useTranslation()
  const { agents, isLoading } = useAgents()
  const { pinnedIds, togglePinSoon } = usePins('agent')
  const options = pinnedFirst(agents, pinnedIds).map((agent) => ({
    id: agent.id,
    name: agent.name,
    icon: renderAgentEntityIcon('emoji', agent),
  }))
  return (
    <ResourceSelector
      {...frame}
      label={t('common.agent')}
      options={[...extraItems, ...options]}
      value={value}
      isLoading={isLoading}
      onSelect={onChange}
      renderActions={({ id }) =>
        agents.some((agent) => agent.id === id) && (
          <ResourceRowActions isPinned={pinnedIds.includes(id)} onTogglePin={() => togglePinSoon(id)} />
        )
      }
    />
  )
}
