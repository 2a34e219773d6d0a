import type { AgentSessionMessage } from '@shared/data/agent'
import { useCallback, useMemo, useState } from 'react'

import type { UiMessage } from '@renderer/services/messages/messageListItem'

import { useInfiniteFlatItems, useInfiniteQuery } from '../dataApi'
import { useSharedCacheSelector } from '../useCache'
import {
  AGENT_SESSION_FLOW_PARTS_CACHE_KEY,
  reservedUIMessageToAgentSessionMessage,
  toAgentSessionUIMessage,
} from './sessionMessages'

const PAGE_SIZE = 50

/** The messages of an agent session, oldest first, loaded page by page from the newest back. */
export function useAgentSessionParts(sessionId: string, { enabled = true }: { enabled?: boolean } = {}) {
  const list = useInfiniteQuery('/agent-sessions/:sessionId/messages', {
    params: { sessionId },
    query: { deferToolOutputs: true },
    limit: PAGE_SIZE,
    enabled: enabled && Boolean(sessionId),
    fetchOptions: { keepPreviousData: false },
  })
  const { pages, hasNext, loadNext, isLoading, isRefreshing, error, refresh, mutate } = list
  const rows = useInfiniteFlatItems(pages, { reversePages: true, reverseItems: true })
  const [known] = useState(() => new WeakMap<AgentSessionMessage, UiMessage>())
  const stored = useMemo(
    () =>
      rows.map((row) => {
        const message = known.get(row) ?? toAgentSessionUIMessage(row)
        known.set(row, message)
        return message
      }),
    [rows, known],
  )

  const keys = useMemo(
    () => rows.map(({ id }) => AGENT_SESSION_FLOW_PARTS_CACHE_KEY(sessionId, id)),
    [rows, sessionId],
  )
  const flowParts = useSharedCacheSelector(keys, asTheyAre)
  const messages = useMemo(() => {
    if (!flowParts.some(Boolean)) return stored
    return stored.map((message, index) => {
      const parts = flowParts[index]
      return parts ? { ...message, parts } : message
    })
  }, [stored, flowParts])

  /** Shows messages that the main process has just stored, before they are read from the database. */
  const addReserved = useCallback(
    (reserved: readonly UiMessage[]) =>
      mutate(
        (current = []) => {
          const isKnown = (id: string) => current.some(({ items }) => items.some((item) => item.id === id))
          const added = reserved
            .filter(({ id }) => !isKnown(id))
            .map((message) => reservedUIMessageToAgentSessionMessage(sessionId, message))
          const [newest, ...older] = current
          return newest ? [{ ...newest, items: [...added.toReversed(), ...newest.items] }, ...older] : current
        },
        { revalidate: false },
      ),
    [mutate, sessionId],
  )

  return {
    messages,
    isLoading,
    isRefreshing,
    error,
    hasOlder: hasNext,
    loadOlder: loadNext,
    refetch: refresh,
    addReserved,
  }
}

const asTheyAre = <Value>(values: Value[]): Value[] => values
