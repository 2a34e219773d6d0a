import { useCallback, useEffect, useMemo } from 'react'

import { toast } from '@renderer/components/kit'
import { buildStreamRequest, type SendInput } from '@renderer/conversation/actions/useChatRuntimeState'
import { handOverStoredAnswers } from '@renderer/conversation/stream/handOver'
import { streamDispatchService } from '@renderer/conversation/stream/StreamDispatchService'
import { type HistoryAdapter, showReservedMessages } from '@renderer/conversation/tree/useHistoryAdapter'
import { useConversationTurnController } from '@renderer/conversation/useConversationTurnController'
import { useInvalidateCache } from '@renderer/hooks/dataApi'
import { useTopicDbRefreshOnAwaitingApproval, useTopicStreamStatus } from '@renderer/hooks/topics'
import { formatErrorMessage } from '@renderer/services/errors'
import { ipcApi } from '@renderer/services/ipcApi'
import { classifyTurn } from '@renderer/services/turnState'

import type { SessionHistory } from './messages/useSessionHistory'

/** Sends and stops turns of a session, and lets stored answers take the place of live ones. */
export function useSessionRuntime(topicId: string, history: SessionHistory) {
  const { addReserved, refresh } = history
  const invalidate = useInvalidateCache()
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
  const controller = useConversationTurnController<SendInput, { topicId: string }>({
    scopeKey: topicId,
    historyAdapter,
    ensureConversation: () => Promise.resolve({ topicId }),
    buildStreamRequest,
    refreshMetadata: () => invalidate(['/agent-sessions']),
  })
  const stream = useTopicStreamStatus(topicId)
  useEffect(() => handOverStoredAnswers(topicId, refresh), [topicId, refresh])
  useTopicDbRefreshOnAwaitingApproval(topicId, refresh)

  // Messages that have waited for their turn, and turns that the agent has begun by itself.
  useEffect(
    () =>
      streamDispatchService.subscribe(topicId, (result) => {
        if (!result.ok) void toast.error(formatErrorMessage(result.error))
        else if (result.ack.mode !== 'blocked') void showReservedMessages(historyAdapter, result.ack)
      }),
    [topicId, historyAdapter],
  )
  const stop = useCallback(() => ipcApi.request('ai.stream.abort', { topicId }), [topicId])
  return { ...controller, ...stream, isTurnActive: classifyTurn(stream.status).isTurnActive, stop }
}
