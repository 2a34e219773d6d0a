import type { MessagePart, TurnOptions } from '@shared/data/message'
import type { UniqueModelId } from '@shared/data/model'
import type { StreamAcknowledgement } from '@shared/ipc/aiStream'
import { useCallback, useEffect } from 'react'

import { toast } from '@renderer/components/kit'
import { useTopicStreamStatus } from '@renderer/hooks/topics'
import { ipcApi } from '@renderer/services/ipcApi'
import { loggerService } from '@renderer/services/LoggerService'
import { tellFailure } from '@renderer/services/tellFailure'
import { classifyTurn } from '@renderer/services/turnState'

import { toRequestOptions } from './actions/turnOptions'
import { getBlockedTurnMessage } from './stream/blockedTurn'
import { streamDispatchService } from './stream/StreamDispatchService'
import { type HistoryAdapter, showReservedMessages } from './tree/useHistoryAdapter'

const logger = loggerService.withContext('useConversationRuntime')

/** What a composer sends. */
export interface SendInput {
  text: string
  options?: TurnOptions & {
    /** Who answers; absent: whoever answers in the conversation. */
    mentionedModels?: UniqueModelId[]
    /** The message that it follows; absent: the last one. */
    parentAnchorId?: string
    /** Absent: the text alone. */
    userMessageParts?: MessagePart[]
  }
}

/** Sends and stops the turns of a topic or a session, and tells how it is doing. */
export function useConversationRuntime(topicId: string, historyAdapter: HistoryAdapter) {
  const stream = useTopicStreamStatus(topicId)

  // Messages that have waited for their turn, and turns that were opened elsewhere, without anybody who waits for them.
  useEffect(
    () =>
      streamDispatchService.subscribe(topicId, (result) => {
        if (!result.ok) tellFailure(result.error)
        else if (result.ack.mode !== 'blocked') void showReservedMessages(historyAdapter, result.ack)
      }),
    [topicId, historyAdapter],
  )

  /** Rejects when the turn could not begin. Keeping a second one from starting is the page's matter. */
  const send = useCallback(
    async ({ text, options = {} }: SendInput): Promise<StreamAcknowledgement> => {
      const {
        mentionedModels,
        parentAnchorId,
        userMessageParts = [{ type: 'text', text }],
        ...turnOptions
      } = options
      try {
        const acknowledgement = await ipcApi.request('ai.stream.open', {
          topicId,
          trigger: 'submit-message',
          parentAnchorId,
          userMessageParts,
          ...(mentionedModels && { mentionedModelIds: mentionedModels }),
          ...toRequestOptions(turnOptions),
        })
        if (acknowledgement.mode === 'blocked') toast.error(getBlockedTurnMessage(acknowledgement))
        else await showReservedMessages(historyAdapter, acknowledgement)
        return acknowledgement
      } catch (error) {
        await historyAdapter
          .rollback()
          .catch((failure: unknown) =>
            logger.warn('Failed to show the conversation as it is stored', failure),
          )
        throw error
      }
    },
    [topicId, historyAdapter],
  )
  const stop = useCallback(() => ipcApi.request('ai.stream.abort', { topicId }), [topicId])
  return { ...stream, isTurnActive: classifyTurn(stream.status).isTurnActive, send, stop }
}
