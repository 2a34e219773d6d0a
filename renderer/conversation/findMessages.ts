import type { FoundMessage } from '@renderer/components/message-list'
import { dataApiService } from '@renderer/services/dataApi/DataApiService'

const MOST_FOUND = 200

/** The words as they stand, not each for itself. */
const quote = (text: string) => (text.includes('"') ? `'${text.replaceAll("'", ' ')}'` : `"${text}"`)

/** Where a topic, on whichever branch, or a session has this text, the newest first. */
export async function findMessages(
  place: { topicId: string } | { sessionId: string },
  query: string,
): Promise<readonly FoundMessage[]> {
  const { groups } = await dataApiService.get('/search/messages', {
    query: {
      q: quote(query),
      sources: ['topicId' in place ? 'topic-message' : 'session-message'],
      limitPerSource: MOST_FOUND,
      ...place,
    },
  })
  return groups.flatMap<FoundMessage>(({ items }) => items)
}
