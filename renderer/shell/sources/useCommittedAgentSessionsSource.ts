import type { AgentSession } from '@shared/data/agent'

import { useAgentSessionsSource } from './useAgentSessionsSource'
import { useCommitted } from './useCommitted'

const NONE: readonly AgentSession[] = []
const NO_PINS: ReadonlyMap<string, string> = new Map()

export type AgentSessionsSource = ReturnType<typeof useCommittedAgentSessionsSource>

/** All agent sessions, for the lists of the window. */
export function useCommittedAgentSessionsSource(enabled: boolean) {
  const raw = useAgentSessionsSource(enabled)
  const { sessions, pinIdBySessionId, error: rawError, isFullyLoaded, isPinsLoading, isPinsRefreshing } = raw
  const isRefreshing = raw.isValidating || isPinsLoading || isPinsRefreshing
  const { committed, isColdLoading, isBackgroundRefreshing, error, refreshError } = useCommitted(
    { pinIdBySessionId, sessions },
    { enabled, isFullyLoaded, isRefreshing, error: rawError },
  )
  return {
    sessions: committed?.sessions ?? (enabled ? sessions : NONE),
    // A pin shows at once.
    pinIdBySessionId: enabled ? pinIdBySessionId : (committed?.pinIdBySessionId ?? NO_PINS),
    hasMore: isColdLoading && raw.hasMore,
    isLoading: isColdLoading && raw.isLoading,
    isLoadingMore: isColdLoading && raw.isLoadingMore,
    isLoadingAll: isColdLoading && raw.isLoadingAll,
    isPinsLoading: isColdLoading && isPinsLoading,
    isFullyLoaded: committed !== undefined,
    isValidating: isBackgroundRefreshing || (isColdLoading && raw.isValidating),
    error,
    refreshError,
    reload: raw.reload,
    deleteSession: raw.deleteSession,
    deleteSessions: raw.deleteSessions,
    reorderSession: raw.reorderSession,
    togglePin: raw.togglePin,
  }
}
