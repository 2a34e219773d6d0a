import type { AgentSession } from '@shared/data/agent'
import { isDataApiNotFoundError } from '@shared/data/api/errors'

import { useInvalidateCache, useQuery } from '../dataApi'
import { useIpcOn } from '../useIpcOn'

/** The agent session with this id. While it loads, one from `known` stands in; after a deletion there is none. */
export function useActiveSession(
  sessionId: string | undefined,
  known: readonly (AgentSession | undefined)[] = [],
) {
  const { data, isLoading, error, refetch } = useQuery('/agent-sessions/:sessionId', {
    params: { sessionId: sessionId ?? '' },
    enabled: Boolean(sessionId),
    fetchOptions: { keepPreviousData: false },
  })
  const isGone = isDataApiNotFoundError(error)
  const session =
    isGone || !sessionId ? undefined : [data, ...known].find((candidate) => candidate?.id === sessionId)
  return { session, isGone, isLoading: !session && isLoading, error, refetch }
}

/** Refreshes agent sessions that the main process has renamed. */
export function useAgentSessionAutoRenameSync(): void {
  const invalidate = useInvalidateCache()
  useIpcOn(
    'ai.agent.session.auto_renamed',
    ({ sessionId }) => void invalidate(['/agent-sessions', `/agent-sessions/${sessionId}`]),
  )
}
