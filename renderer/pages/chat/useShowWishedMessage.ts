import { delay } from '@shared/utils/delay'
import { useEffect, useEffectEvent, useRef, useState } from 'react'

import type { TopicMessages } from '@renderer/conversation/tree/useTopicMessages'
import { useWishedMessage } from '@renderer/shell/navigation/wishedMessage'

const PATIENCE = 20

/**
 * Shows the message for which the search has opened this tab. It may lie on pages that aren't read yet, or on a branch
 * to which the topic has only just been turned.
 */
export function useShowWishedMessage(
  topicId: string,
  history: TopicMessages,
  locate: (messageId: string) => boolean,
): void {
  const { messageId, fulfil } = useWishedMessage(topicId)
  const { uiMessages, isLoading, hasOlder } = history
  const freshFor = useRef<string>(undefined)
  const [, setReads] = useState(0)

  const isBusy = useRef(false)
  const missed = useRef(0)
  const goOn = useEffectEvent(async (wanted: string): Promise<void> => {
    // The list draws rows of its own to find a message, which it can't while React draws.
    await delay(0)
    if (uiMessages.some(({ id }) => id === wanted)) {
      // Some messages have no row of their own.
      if (locate(wanted) || ++missed.current > PATIENCE) fulfil()
    } else if (freshFor.current !== wanted) {
      freshFor.current = wanted
      missed.current = 0
      await history.refresh()
    } else if (hasOlder) {
      await history.loadOlder()
    } else {
      fulfil() // It was deleted meanwhile.
    }
  })
  useEffect(() => {
    if (messageId === undefined || isLoading || isBusy.current) return
    isBusy.current = true
    goOn(messageId)
      // The list itself says that it can't be read.
      .catch(() => fulfil())
      .finally(() => {
        isBusy.current = false
        setReads((count) => count + 1)
      })
  })
}
