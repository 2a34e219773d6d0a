import type { AgentSession } from '@shared/data/agent'
import type { ReactNode } from 'react'

import { useAgents } from '@renderer/hooks/agents'
import { usePreference } from '@renderer/hooks/usePreference'
import { arrangeConversationLists, UNLINKED_ENTITY_ID } from '@renderer/shell/conversation-shell'
import { useAgentSessions } from '@renderer/shell/sources/ResourceViewSourceProvider'

import type { NewSession } from '../useEmptySession'
import { AgentRail } from './AgentRail'
import { SessionList } from './SessionList'

interface SessionListsOptions {
  /** The one that is open. */
  session: AgentSession | undefined
  /** Without one the last session is gone. */
  onOpen: (sessionId: string | undefined) => void
  onNewSession: (like?: NewSession) => unknown
  /** Stands at the top of the list. */
  menu: ReactNode
  failure: ReactNode
}

/** The sessions at the left; or, where the user wants it so, the agents there and their sessions at the right. */
export function useSessionLists({ session, onOpen, onNewSession, menu, failure }: SessionListsOptions): {
  list: ReactNode
  resourcePane?: ReactNode
} {
  const [position] = usePreference('ui.session_list.position')
  const { agents } = useAgents()
  const { sessions } = useAgentSessions()
  const onNew = (agentId: string) => onNewSession({ agentId, workspace: { type: 'system' } })
  const leave = (removedIds: readonly string[]) => {
    if (!session || !removedIds.includes(session.id)) return
    onOpen(sessions.find(({ id }) => !removedIds.includes(id))?.id)
  }
  return arrangeConversationLists({
    position,
    items: sessions,
    active: session,
    entityOf: ({ agentId }) => (agents.some(({ id }) => id === agentId) ? agentId! : UNLINKED_ENTITY_ID),
    onOpen,
    onNew,
    renderList: (listed) => (
      <SessionList
        sessions={listed}
        activeId={session?.id}
        onOpen={onOpen}
        onNewSession={onNewSession}
        onRemoved={leave}
        headerActions={position === 'left' && menu}
        failure={failure}
      />
    ),
    renderRail: (rail) => (
      <AgentRail {...rail} sessions={sessions} onNewSession={onNew} onRemoved={leave} headerActions={menu} />
    ),
  })
}
