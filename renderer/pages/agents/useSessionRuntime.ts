import { useCallback, useEffect, useMemo } from 'react'

import { handOverStoredAnswers } from '@renderer/conversation/stream/handOver'
import type { HistoryAdapter } from '@renderer/conversation/tree/useHistoryAdapter'
import { type SendInput, useConversationRuntime } from '@renderer/conversation/useConversationRuntime'
import { useInvalidateCache } from '@renderer/hooks/dataApi'
import { useTopicDbRefreshOnAwaitingApproval } from '@renderer/hooks/topics'
import { loggerService } from '@renderer/services/LoggerService'

import type { SessionHistory } from './messages/useSessionHistory'

const logger = loggerService.withContext('useSessionRuntime')

/** Sends and stops turns of a session, and lets stored answers take the place of live ones. */
export function useSessionRuntime(topicId: string, history: SessionHistory) {
  const { addReserved, refresh } = history
  const historyAdapter = useMemo<HistoryAdapter>(
    () => ({
      async seedReservedMessages(messages) {
        await addReserved(messages)
      },
      async rollback() {
        await refresh()
      },
    }),
    [addReserved, refresh],
  )
  const runtime = useConversationRuntime(topicId, historyAdapter)
  useEffect(() => handOverStoredAnswers(topicId, refresh), [topicId, refresh])
  useTopicDbRefreshOnAwaitingApproval(topicId, refresh)

  const invalidate = useInvalidateCache()
  const { send: sendTurn } = runtime
  const send = useCallback(
    async (input: SendInput) => {
      const acknowledgement = await sendTurn(input)
      // The session moves to the top of its list.
      invalidate(['/agent-sessions']).catch((error: unknown) =>
        logger.warn('Failed to read the sessions again after a turn had begun', error),
      )
      return acknowledgement
    },
    [sendTurn, invalidate],
  )
  return { ...runtime, send }
}
