import { isBlankUserTurn } from '@shared/data/message'
import { useMemo } from 'react'

import { toast } from '@renderer/components/kit'
import { useInvalidateCache } from '@renderer/hooks/dataApi'
import i18n from '@renderer/i18n'
import { cacheService } from '@renderer/services/cache/CacheService'
import { dataApiService } from '@renderer/services/dataApi/DataApiService'
import { EVENT_NAMES, EventEmitter } from '@renderer/services/EventEmitter'
import { classifyTurn } from '@renderer/services/turnState'

import { getTopicBranch } from '../tree/TopicBranch'
import { refreshTopic } from './refreshTopic'

/** How the reader moves between the branches of a topic, and begins new ones. */
export function useTopicBranchActions(topicId: string) {
  const invalidate = useInvalidateCache()
  return useMemo(() => {
    const refresh = () => refreshTopic(topicId, invalidate)
    /** Goes on from another version of a message, at the newest end below it: the answers to it are there, too. */
    const setActiveBranch = async (messageId: string): Promise<void> => {
      const path = await dataApiService.get('/topics/:topicId/path', {
        params: { topicId },
        query: { nodeId: messageId },
      })
      const nodeId = path.at(-1)?.id ?? messageId
      await dataApiService.put('/topics/:topicId/active-node', { params: { topicId }, body: { nodeId } })
      await refresh()
    }
    return {
      setActiveBranch,

      /** An empty question below an answer. While a turn runs, the conversation stays where that turn is. */
      async reserveBranch(anchorMessageId: string): Promise<void> {
        const { status } = cacheService.getShared(`topic.stream.statuses.${topicId}`) ?? {}
        const activate = !classifyTurn(status).isTurnActive
        if (!isReservedBelow(anchorMessageId, topicId)) {
          await dataApiService.post('/messages/:id/branches', {
            params: { id: anchorMessageId },
            body: { activate },
          })
          await refresh()
        }
        if (activate) void EventEmitter.emit(EVENT_NAMES.FOCUS_CHAT_COMPOSER, { topicId })
        else toast.info({ title: i18n.t('chat.message.new.branch.later'), timeout: 8000 })
      },

      /** Refused once something is written there. Who was there is back where the conversation had gone on. */
      async deleteReservedBranch(messageId: string): Promise<void> {
        const { newActiveNodeId } = await dataApiService.delete('/messages/:id', {
          params: { id: messageId },
          query: { awaitingInputOnly: true },
        })
        await (newActiveNodeId ? setActiveBranch(newActiveNodeId) : refresh())
      },
    }
  }, [topicId, invalidate])
}

/** Whether the reader is on a new branch of this answer already. */
function isReservedBelow(messageId: string, topicId: string): boolean {
  const last = getTopicBranch(topicId).view.items.at(-1)?.message
  return last?.parentId === messageId && isBlankUserTurn({ ...last, parts: last.data.parts })
}
