import { isDataApiNotFoundError } from '@shared/data/api/errors'

import { cacheService } from '@renderer/services/cache/CacheService'
import { dataApiService } from '@renderer/services/dataApi/DataApiService'

/** The conversation to open where none is named: the last one, or the newest when that is gone. */
async function resolveEntry(
  lastId: string | null,
  read: (id: string) => Promise<unknown>,
  readLatest: () => Promise<{ id: string } | null>,
): Promise<string | null> {
  if (lastId) {
    try {
      await read(lastId)
      return lastId
    } catch (error) {
      if (!isDataApiNotFoundError(error)) throw error
    }
  }
  return (await readLatest())?.id ?? null
}

export const resolveChatEntryTopicId = (): Promise<string | null> =>
  resolveEntry(
    cacheService.getPersist('ui.chat.last_used_topic_id'),
    (topicId) => dataApiService.get('/topics/:topicId', { params: { topicId } }),
    async () => (await dataApiService.get('/topics/latest')).topic,
  )

export const resolveAgentEntrySessionId = (): Promise<string | null> =>
  resolveEntry(
    cacheService.getPersist('ui.agent.last_used_session_id'),
    (sessionId) => dataApiService.get('/agent-sessions/:sessionId', { params: { sessionId } }),
    async () => (await dataApiService.get('/agent-sessions/latest')).session,
  )
