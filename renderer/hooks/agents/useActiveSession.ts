import type { AgentSession } from '@shared/data/agent'
import { isDataApiNotFoundError } from '@shared/data/api/errors'

import { useQuery } from '../dataApi'

/** The session with this id. One that is at hand stands in while it is read; none does once it is gone. */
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
