import type { FoundMessage } from '@renderer/components/message-list'
import { dataApiService } from '@renderer/services/dataApi/DataApiService'

const MOST_FOUND = 200

/** The words as they stand, not each for itself. */
const quote = (text: string) => (text.includes('"') ? `'${text.replaceAll("'", ' ')}'` : `"${text}"`)

/** Where a topic has this text, on whichever branch, the newest first. */
export async function findTopicMessages(topicId: string, query: string): Promise<readonly FoundMessage[]> {
  const { groups } = await dataApiService.get('/search/messages', {
    query: { q: quote(query), topicId, sources: ['topic-message'], limitPerSource: MOST_FOUND },
  })
  return groups.flatMap<FoundMessage>(({ items }) => items)
}
