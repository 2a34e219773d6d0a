import type { SearchRecent } from '@shared/data/cache'
import { isDataApiNotFoundError } from '@shared/data/api/errors'
import { useEffect } from 'react'

import { usePersistCache } from '@renderer/hooks/useCache'
import { readConversationName } from '@renderer/services/conversationName'
import { loggerService } from '@renderer/services/LoggerService'

import { getDisplayGlobalSearchRecentEntries, getGlobalSearchRecentEntryId } from './recents'

const logger = loggerService.withContext('GlobalSearch')

const RECENT_ITEMS_REFRESH_THROTTLE_MS = 60_000
/** When each title was last asked for. */
const refreshedAt = new Map<string, number>()

type Conversation = Extract<SearchRecent, { type: 'topic' | 'session' }>

/** The new name; null for a conversation that is gone, undefined when there is nothing to change. */
async function refresh(entry: Conversation): Promise<string | null | undefined> {
  const id = getGlobalSearchRecentEntryId(entry)
  try {
    const name = await (entry.type === 'topic'
      ? readConversationName('assistants', entry.topicId)
      : readConversationName('agents', entry.sessionId))
    refreshedAt.set(id, Date.now())
    return name && name !== entry.title.trim() ? name : undefined
  } catch (error) {
    if (isDataApiNotFoundError(error)) return null
    logger.warn('Failed to refresh recent title', { entryKind: entry.type, id, error })
    return undefined
  }
}

/** The places visited last, under the names that they have now. */
export function useRefreshedRecents(): readonly SearchRecent[] {
  const [entries, setEntries] = usePersistCache('ui.search.recents')
  useEffect(() => {
    const isDue = (entry: SearchRecent): entry is Conversation =>
      entry.type !== 'route' &&
      (!entry.title.trim() ||
        Date.now() - (refreshedAt.get(getGlobalSearchRecentEntryId(entry)) ?? 0) >
          RECENT_ITEMS_REFRESH_THROTTLE_MS)
    const due = getDisplayGlobalSearchRecentEntries(entries).filter(isDue)
    if (!due.length) return
    let isCancelled = false
    void Promise.all(
      due.map(async (entry) => [getGlobalSearchRecentEntryId(entry), await refresh(entry)] as const),
    ).then((answers) => {
      const changes = new Map(answers.filter(([, name]) => name !== undefined))
      if (isCancelled || !changes.size) return
      // Of the list as it is now: places may have come meanwhile.
      setEntries((current) =>
        current.flatMap((entry) => {
          const name = changes.get(getGlobalSearchRecentEntryId(entry))
          if (name === null) return []
          return name === undefined ? entry : { ...entry, title: name }
        }),
      )
    })
    return () => {
      isCancelled = true
    }
  }, [entries, setEntries])
  return entries
}
