import type { Agent } from '@shared/data/agent'
import { useCallback } from 'react'

import { useAgentMutations } from '@renderer/hooks/agents'
import { useSharedCacheValue } from '@renderer/hooks/useCache'

/** What the agent may do in a session without asking. It is changed for all of its sessions. */
export function usePermissionMode(sessionId: string, { id, configuration }: Agent) {
  const { updateAgent } = useAgentMutations()
  const ownMode = useSharedCacheValue(`agent.session.permission_mode.${sessionId}`)
  const changeMode = useCallback(
    (permission_mode: string) => updateAgent(id, { configuration: { permission_mode } }),
    [updateAgent, id],
  )
  return { mode: ownMode ?? configuration?.permission_mode ?? 'default', changeMode }
}
