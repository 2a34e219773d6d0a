import { useCallback, useMemo } from 'react'

import { toAgentSessionUIMessage, useAgentSessionParts } from '@renderer/hooks/agents'
import { useLatest } from '@renderer/hooks/useLatest'

import { withNoResponse } from './noResponse'

const NO_SIBLINGS = {}

export type SessionHistory = ReturnType<typeof useSessionHistory>

/** The messages of a session in the form in which conversations take them: a session has no branches. */
export function useSessionHistory(sessionId: string) {
  const { messages, isLoading, error, hasOlder, loadOlder, refetch, addReserved } =
    useAgentSessionParts(sessionId)
  const uiMessages = useMemo(() => messages.map(withNoResponse), [messages])
  const latest = useLatest({ messages, hasOlder, loadOlder })

  const refresh = useCallback(async () => {
    const pages = await refetch()
    return (pages ?? []).flatMap(({ items }) => items.map(toAgentSessionUIMessage))
  }, [refetch])
  /** Reads back to a message, and answers whether it is there. */
  const loadUntil = useCallback(
    async (messageId: string) => {
      const isThere = () => latest.current.messages.some(({ id }) => id === messageId)
      while (!isThere() && latest.current.hasOlder) {
        const count = latest.current.messages.length
        await latest.current.loadOlder()
        // The page is drawn with what has come.
        await new Promise(requestAnimationFrame)
        if (latest.current.messages.length === count) break
      }
      return isThere()
    },
    [latest],
  )
  return useMemo(
    () => ({
      uiMessages,
      siblingsMap: NO_SIBLINGS,
      isLoading,
      error,
      hasOlder,
      loadOlder,
      loadUntil,
      refresh,
      addReserved,
    }),
    [uiMessages, isLoading, error, hasOlder, loadOlder, loadUntil, refresh, addReserved],
  )
}
