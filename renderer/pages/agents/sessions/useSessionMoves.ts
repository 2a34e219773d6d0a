import type { AgentSession } from '@shared/data/agent'
import { useMemo, useState } from 'react'

import type { ResourceGroup } from '@renderer/components/conversation-list'
import type { DropPayload } from '@renderer/components/grouped-list'
import { getAgentIdFromGroupId } from '@renderer/components/session-list'
import { useReorder } from '@renderer/hooks/reorder'
import { tellFailure } from '@renderer/services/tellFailure'
import { findDropPlace } from '@renderer/shell/conversation-shell'
import { useAgentSessions } from '@renderer/shell/sources/ResourceViewSourceProvider'

/** A session that was dropped stands in its new place at once, and goes back when that can't be stored. */
export function useSessionMoves(stored: readonly AgentSession[]) {
  const { reorderSession } = useAgentSessions()
  const { moveItem: moveAgent } = useReorder('/agents', { query: { limit: 500 } })
  const { moveItem: moveWorkspace } = useReorder('/agent-workspaces')
  const [moved, setMoved] = useState<{ session: AgentSession; orderKey: string }>()
  const sessions = useMemo(
    () =>
      // The store answers with another record, which then holds.
      moved
        ? stored.map((session) =>
            session === moved.session ? { ...session, orderKey: moved.orderKey } : session,
          )
        : stored,
    [stored, moved],
  )
  const tell = (error: unknown) => tellFailure(error, 'agent.session.update.error.failed')

  const drop = (
    payload: DropPayload<ResourceGroup>,
    sessionsIn: (groupId: string) => readonly AgentSession[],
    workspaceIdOf: (groupId: string) => string | undefined,
  ) => {
    if (payload.type === 'item') {
      const session = stored.find(({ id }) => id === payload.activeId)
      if (!session) return
      const others = sessionsIn(payload.targetGroupId).filter(({ id }) => id !== session.id)
      const { orderKey, anchor } = findDropPlace(others, payload)
      setMoved({ session, orderKey })
      reorderSession(session.id, anchor).catch((error: unknown) => {
        setMoved(undefined)
        tell(error)
      })
      return
    }
    const ids = [payload.activeGroupId, payload.overGroupId]
    const isAgent = ids.every(getAgentIdFromGroupId)
    const [active, over] = ids.map(isAgent ? getAgentIdFromGroupId : workspaceIdOf)
    if (!active || !over) return
    const anchor = payload.sourceIndex < payload.targetIndex ? { after: over } : { before: over }
    ;(isAgent ? moveAgent : moveWorkspace)(active, anchor).catch(tell)
  }
  return { sessions, drop }
}
