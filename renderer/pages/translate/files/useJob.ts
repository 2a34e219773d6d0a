import { isTerminalJobStatus, type JobSnapshot } from '@shared/data/job'

import { useQuery } from '@renderer/hooks/dataApi'
import { useSharedCache } from '@renderer/hooks/useCache'

/** Follows one piece of background work. */
export function useJob(jobId: string) {
  const [state] = useSharedCache(`jobs.state.${jobId}`)
  // One that ended long ago has left the cache.
  const stored = useQuery('/jobs/:jobId', { params: { jobId }, enabled: !state })
  const data = (state as unknown as JobSnapshot | undefined) ?? stored.data ?? null
  return {
    data,
    isTerminal: data !== null && isTerminalJobStatus(data.status),
    isLoading: stored.isLoading,
    error: stored.error,
  }
}
