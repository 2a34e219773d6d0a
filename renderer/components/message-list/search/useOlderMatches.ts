import { useEffect, useState } from 'react'

import { useMessageListActions, useMessageListReader, useMessageListState } from '../context'
import type { FoundMessage } from '../types'

/** People type on; so long nothing is looked for. */
const PAUSE_MS = 250

/** Where the conversation has the words above what is loaded; `load` reads on to the next of these places. */
export function useOlderMatches(query: string) {
  const { findMessages, loadUntil } = useMessageListActions()
  const hasOlder = useMessageListState((state) => state.hasOlder)
  const readState = useMessageListReader()
  const [found, setFound] = useState<{ query: string; messages: readonly FoundMessage[] }>()

  useEffect(() => {
    if (!query || !findMessages || !readState().hasOlder) return
    let isWanted = true
    const timer = setTimeout(() => {
      void findMessages(query).then((messages) => isWanted && setFound({ query, messages }))
    }, PAUSE_MS)
    return () => {
      isWanted = false
      clearTimeout(timer)
    }
  }, [query, findMessages, readState])

  const messages = found?.query === query && hasOlder ? found.messages : []
  const oldest = useMessageListState((state) => state.messages[0]?.createdAt) ?? ''
  const above = messages.filter(({ createdAt }) => createdAt < oldest)
  return {
    count: above.length,
    /** Answers whether there is more to look through. */
    async load(): Promise<boolean> {
      // They are the newest first; some stand on other branches.
      for (const message of above) if (await loadUntil?.(message)) return true
      return false
    },
  }
}
