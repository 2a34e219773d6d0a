import type { Agent } from '@shared/data/agent'
import { useCallback } from 'react'

import { useAgentMutations } from '@renderer/hooks/agents'
import { useChannels } from '@renderer/hooks/channels/useChannels'
import { useSharedCacheValue } from '@renderer/hooks/useCache'

/** What the agent may do in a session for the person without asking. It is changed for all of its sessions. */
export function usePermissionMode(sessionId: string, { id, configuration }: Agent) {
  const { updateAgent } = useAgentMutations()
  const ownMode = useSharedCacheValue(`agent.session.permission_mode.${sessionId}`)
  const changeMode = useCallback(
    (permission_mode: string) => updateAgent(id, { configuration: { permission_mode } }),
    [updateAgent, id],
  )
  return { mode: ownMode ?? configuration?.permission_mode ?? 'default', changeMode }
}

/** What it may do there now, where that can be something else: a chat channel has a setting of its own. */
export function useRunningMode(sessionId: string): string | null | undefined {
  const runningMode = useSharedCacheValue(`agent.session.running_mode.${sessionId}`)
  const { channels } = useChannels()
  const channel = channels.find((other) => other.sessionId === sessionId && other.isActive)
  return runningMode ?? channel?.permissionMode
}
