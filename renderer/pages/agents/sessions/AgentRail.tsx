import type { AgentSession } from '@shared/data/agent'
import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'

import { pinnedFirst } from '@renderer/components/assistants/selector'
import { renderAgentEntityIcon } from '@renderer/components/entity-icon'
import { useAgents } from '@renderer/hooks/agents'
import { usePins } from '@renderer/hooks/pins'
import { useReorder } from '@renderer/hooks/reorder'
import { EntityRail } from '@renderer/shell/conversation-shell'

import { useGroupMenu } from './useGroupMenu'

interface AgentRailProps {
  sessions: readonly AgentSession[]
  activeId: string | undefined
  onOpen: (agentId: string) => void
  onNewSession: (agentId: string) => unknown
  /** An agent went away with all its sessions. */
  onRemoved: (sessionIds: readonly string[]) => void
  headerActions?: ReactNode
}

/** The agents, in the layout that has their sessions at the right. */
export function AgentRail({
  sessions,
  activeId,
  onOpen,
  onNewSession,
  onRemoved,
  headerActions,
}: AgentRailProps) {
  const { t } = useTranslation()
  const { agents } = useAgents()
  const { pinnedIds } = usePins('agent')
  const { moveItem } = useReorder('/agents', { query: { limit: 500 } })
  const { iconType, ofAgent } = useGroupMenu(onRemoved)
  const known = new Set(agents.map(({ id }) => id))
  const hasUnlinked = sessions.some(({ agentId }) => !known.has(agentId ?? ''))
  return (
    <EntityRail
      kind="agent"
      label={t('globalSearch.groups.agent')}
      items={pinnedFirst(agents, pinnedIds).map((agent) => ({
        id: agent.id,
        name: agent.name,
        orderKey: agent.orderKey,
        pinned: pinnedIds.includes(agent.id),
        icon: renderAgentEntityIcon(iconType, agent),
      }))}
      unlinked={hasUnlinked ? { name: t('agent.session.group.unknown_agent') } : undefined}
      activeId={activeId}
      onOpen={onOpen}
      newLabel={t('agent.session.new')}
      onNew={onNewSession}
      getActions={(id) => {
        const agent = agents.find((candidate) => candidate.id === id)
        return agent ? ofAgent(agent) : []
      }}
      onMove={moveItem}
      headerActions={headerActions}
    />
  )
}
