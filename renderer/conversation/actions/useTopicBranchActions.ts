import { useMemo } from 'react'

import { useInvalidateCache } from '@renderer/hooks/dataApi'
import { cacheService } from '@renderer/services/cache/CacheService'
import { dataApiService } from '@renderer/services/dataApi/DataApiService'
import { EVENT_NAMES, EventEmitter } from '@renderer/services/EventEmitter'
import { classifyTurn } from '@renderer/services/turnState'

import { refreshTopic } from './refreshTopic'

/** How the reader moves between the branches of a topic, and begins new ones. */
export function useTopicBranchActions(topicId: string) {
  const invalidate = useInvalidateCache()
  return useMemo(() => {
    const refresh = () => refreshTopic(topicId, invalidate)
    return {
      /**
       * Goes on from another version of a message, at the newest end below it: the answers to it are there, too.
       */
      async setActiveBranch(messageId: string): Promise<void> {
        const path = await dataApiService.get('/topics/:topicId/path', {
          params: { topicId },
          query: { nodeId: messageId },
        })
        const nodeId = path.at(-1)?.id ?? messageId
        await dataApiService.put('/topics/:topicId/active-node', { params: { topicId }, body: { nodeId } })
        await refresh()
      },

      /** An empty question below an answer. While a turn runs, the conversation stays where that turn is. */
      async reserveBranch(anchorMessageId: string): Promise<void> {
        const { status } = cacheService.getShared(`topic.stream.statuses.${topicId}`) ?? {}
        const activate = !classifyTurn(status).isTurnActive
        await dataApiService.post('/messages/:id/branches', {
          params: { id: anchorMessageId },
          body: { activate },
        })
        await refresh()
        if (activate) void EventEmitter.emit(EVENT_NAMES.FOCUS_CHAT_COMPOSER, { topicId })
      },

      /** Refused once something is written there. */
      async deleteReservedBranch(messageId: string): Promise<void> {
        await dataApiService.delete('/messages/:id', {
          params: { id: messageId },
          query: { awaitingInputOnly: true },
        })
        await refresh()
      },
    }
  }, [topicId, invalidate])
}
