import type { MessagePart, TurnOptions } from '@shared/data/message'
import type { UniqueModelId } from '@shared/data/model'
import { useCallback, useEffect } from 'react'

import { toast } from '@renderer/components/kit'
import { useTopicStreamStatus } from '@renderer/hooks/topics'
import { formatErrorMessage } from '@renderer/services/errors'
import { ipcApi } from '@renderer/services/ipcApi'
import { classifyTurn } from '@renderer/services/turnState'

import { type TurnControllerOptions, useConversationTurnController } from '../useConversationTurnController'

import { handOverStoredAnswers } from '../stream/handOver'
import { streamDispatchService, type StreamRequest } from '../stream/StreamDispatchService'
import { keepShownParts } from '../tree/reservedMessages'
import { showReservedMessages, useHistoryAdapter } from '../tree/useHistoryAdapter'
import type { TopicMessages } from '../tree/useTopicMessages'
import { toRequestOptions } from './turnOptions'

/** What a composer sends. */
export interface SendInput {
  text: string
  options?: TurnOptions & {
    /** Who answers; absent: the model of the topic's assistant. */
    mentionedModels?: UniqueModelId[]
    /** Absent: the text alone. */
    userMessageParts?: MessagePart[]
    chatTarget?: { mode: string }
  }
}

export interface Conversation {
  topicId: string
  /** The message below which the new one goes; absent: where the topic stands. */
  parentAnchorId?: string
}

interface RuntimeOptions {
  topicId: string
  history: TopicMessages
  /** Makes the topic of a first message; absent: the topic is there. */
  ensureConversation?: (input: SendInput) => Promise<Conversation | undefined>
  refreshMetadata?: TurnControllerOptions<SendInput, Conversation>['refreshMetadata']
}

/** Sends and stops turns, tells how the topic is doing, and lets stored answers take the place of live ones. */
export function useChatRuntimeState({
  topicId,
  history,
  ensureConversation = () => Promise.resolve({ topicId }),
  refreshMetadata,
}: RuntimeOptions) {
  const historyAdapter = useHistoryAdapter(topicId, history)
  const controller = useConversationTurnController<SendInput, Conversation>({
    scopeKey: topicId,
    historyAdapter,
    ensureConversation,
    buildStreamRequest,
    refreshMetadata,
  })
  const stream = useTopicStreamStatus(topicId)

  const { change, refresh } = history
  useEffect(
    () =>
      handOverStoredAnswers(topicId, (answers) => {
        change(({ items }) => keepShownParts(items, answers))
        return refresh()
      }),
    [topicId, change, refresh],
  )

  // Turns that were opened elsewhere, without anybody who waits for them.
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

export function buildStreamRequest(
  { text, options = {} }: SendInput,
  { topicId, parentAnchorId }: Conversation,
): StreamRequest {
  const { mentionedModels, userMessageParts = [{ type: 'text', text }], chatTarget, ...turnOptions } = options
  return {
    topicId,
    trigger: 'submit-message',
    ...(parentAnchorId && { parentAnchorId }),
    userMessageParts,
    ...(mentionedModels && { mentionedModelIds: mentionedModels }),
    ...toRequestOptions(turnOptions),
    ...(chatTarget && { targetMode: chatTarget.mode }),
  }
}
