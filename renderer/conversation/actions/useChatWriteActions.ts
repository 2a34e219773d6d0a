import {
  createClearContextPart,
  hasClearContextPart,
  type MessagePart,
  sharedMessageToUIMessage,
} from '@shared/data/message'
import type { UniqueModelId } from '@shared/data/model'
import { useMemo, useRef } from 'react'

import { useInvalidateCache } from '@renderer/hooks/dataApi'
import { useLatest } from '@renderer/hooks/useLatest'
import { dataApiService } from '@renderer/services/dataApi/DataApiService'
import { ipcApi } from '@renderer/services/ipcApi'
import { loggerService } from '@renderer/services/LoggerService'
import { resolveUniqueModelId, type UiMessage } from '@renderer/services/messages/messageListItem'

import { getBlockedTurnMessage } from '../stream/blockedTurn'
import type { StreamRequest } from '../stream/StreamDispatchService'
import { showReservedMessages, useHistoryAdapter } from '../tree/useHistoryAdapter'
import type { TopicMessages } from '../tree/useTopicMessages'
import { refreshTopic } from './refreshTopic'
import { editMessage, type PartsEdit } from './editMessage'
import { getDirectAssistantModelIds, getInheritedTurnOptions, toRequestOptions } from './turnOptions'

const logger = loggerService.withContext('useChatWriteActions')

interface WriteActionsOptions {
  topic: { id: string; assistantId?: string | null }
  history: TopicMessages
  /** A turn runs or waits for the user: no context boundary can be set now. */
  isTurnActive: boolean
  scrollToBottom?: () => void
}

/** What the chat page does to a conversation besides sending. The actions stay the same; each rejects when it fails. */
export function useChatWriteActions(options: WriteActionsOptions) {
  const { topic, history } = options
  const topicId = topic.id
  const latest = useLatest(options)
  const adapter = useHistoryAdapter(topicId, history)
  const invalidate = useInvalidateCache()
  const toggling = useRef<Promise<void>>(undefined)
  const regenerating = useRef<string>(undefined)

  return useMemo(() => {
    const refresh = () => refreshTopic(topicId, invalidate)

    /** Asks a question that is stored already. */
    async function answerAgain(request: Omit<StreamRequest, 'topicId' | 'trigger'>): Promise<void> {
      const ack = await ipcApi.request('ai.stream.open', {
        topicId,
        trigger: 'regenerate-message',
        ...request,
      })
      if (ack.mode === 'blocked') throw new Error(getBlockedTurnMessage(ack))
      await showReservedMessages(adapter, ack)
    }

    /** Who answered is asked again where the assistant's model would not do. */
    function inheritModels(messages: readonly UiMessage[], questionId: string) {
      const modelIds = getDirectAssistantModelIds(messages, questionId)
      const isKept = modelIds.length > 1 || (modelIds.length === 1 && !latest.current.topic.assistantId)
      return isKept ? { mentionedModelIds: modelIds } : {}
    }

    async function regenerate(messageId: string, { modelId }: { modelId?: string }): Promise<void> {
      const { uiMessages } = latest.current.history
      const target = uiMessages.find(({ id }) => id === messageId)
      if (!target) throw new Error(`No message ${messageId} to answer again`)
      const { role, metadata } = target
      const own = resolveUniqueModelId(modelId ?? metadata?.modelId, metadata?.messageSnapshot?.model)
      await answerAgain({
        parentAnchorId: role === 'user' ? messageId : (metadata?.parentId ?? undefined),
        ...(role === 'user' && !modelId
          ? inheritModels(uiMessages, messageId)
          : own && { mentionedModelIds: [own] }),
        ...toRequestOptions(getInheritedTurnOptions(uiMessages, target)),
      })
    }

    async function toggleContextBoundary(): Promise<void> {
      const {
        history: { uiMessages, activeNodeId, change },
        scrollToBottom,
      } = latest.current
      if (!activeNodeId) return
      const active = uiMessages.find(({ id }) => id === activeNodeId)
      try {
        if (active && hasClearContextPart(active.parts)) {
          change(({ items }) => items.filter(({ message }) => message.id !== activeNodeId))
          await dataApiService.delete('/messages/:id', {
            params: { id: activeNodeId },
            query: { cascade: false },
          })
          logger.info('Removed context boundary', { topicId, messageId: activeNodeId })
        } else {
          const message = await dataApiService.post('/topics/:topicId/messages', {
            params: { topicId },
            body: {
              parentId: activeNodeId,
              role: 'user',
              status: 'success',
              data: { parts: [createClearContextPart()] },
            },
          })
          await adapter.seedReservedMessages([sharedMessageToUIMessage(message)])
          logger.info('Created context boundary', { topicId, messageId: message.id })
        }
        await refresh()
      } catch (error) {
        await adapter.rollback()
        throw error
      }
      scrollToBottom?.()
    }

    return {
      /** Sets a boundary at the end of the conversation, or takes it away again. */
      startNewContext(): Promise<void> {
        if (toggling.current || latest.current.isTurnActive) return toggling.current ?? Promise.resolve()
        toggling.current = toggleContextBoundary().finally(() => {
          toggling.current = undefined
        })
        return toggling.current
      },

      /**
       * Puts another version of a question beside it, and has it answered: by the models that are chosen for the topic, or by
       * those that answered before.
       */
      async editAndResend(
        messageId: string,
        parts: MessagePart[],
        modelIds?: UniqueModelId[],
      ): Promise<void> {
        const {
          history: { uiMessages },
          isTurnActive,
        } = latest.current
        // Nobody waits for the answer to the old version any more, and the topic takes one turn at a time.
        if (isTurnActive) await ipcApi.request('ai.stream.abort', { topicId })
        const source = uiMessages.find(({ id }) => id === messageId)
        const request = {
          ...(modelIds ? { mentionedModelIds: modelIds } : inheritModels(uiMessages, messageId)),
          ...toRequestOptions(getInheritedTurnOptions(uiMessages, source)),
        }
        const sibling = await dataApiService.post('/messages/:id/siblings', {
          params: { id: messageId },
          body: { parts },
        })
        await adapter.seedReservedMessages([sharedMessageToUIMessage(sibling)])
        await refresh()
        logger.info('Forked user message', { sourceId: messageId, newId: sibling.id })
        await answerAgain({ parentAnchorId: sibling.id, ...request })
      },

      /** Another answer to the same question: from the model that gave this one, or from another. */
      async regenerate(messageId: string, options: { modelId?: string } = {}): Promise<void> {
        // The second press of a double click wants nothing more.
        if (regenerating.current === messageId) return
        regenerating.current = messageId
        await regenerate(messageId, options).finally(() => {
          regenerating.current = undefined
        })
      },

      async editMessage(messageId: string, edit: PartsEdit): Promise<void> {
        await editMessage(messageId, edit)
        await refresh()
      },
    }
  }, [topicId, latest, adapter, invalidate])
}
