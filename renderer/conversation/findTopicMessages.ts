import type { FoundMessage } from '@renderer/components/message-list'
import { dataApiService } from '@renderer/services/dataApi/DataApiService'

const MOST_FOUND = 200

/** Where a topic has these words, on whichever branch, the newest first. */
export async function findTopicMessages(topicId: string, query: string): Promise<readonly FoundMessage[]> {
  const { groups } = await dataApiService.get('/search/messages', {
    query: { q: query, topicId, sources: ['topic-message'], limitPerSource: MOST_FOUND },
  })
  return groups.flatMap<FoundMessage>(({ items }) => items)
}
