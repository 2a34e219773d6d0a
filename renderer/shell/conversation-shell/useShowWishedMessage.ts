import { useEffect } from 'react'

import { useWishedMessage } from '../navigation/wishedMessage'

/** Shows the message for which the search has opened this tab. */
export function useShowWishedMessage(
  topicId: string,
  isLoading: boolean,
  locate: (messageId: string, isHighlighted: boolean, words?: readonly string[]) => Promise<void>,
): void {
  const { wish, fulfil } = useWishedMessage(topicId)
  useEffect(() => {
    if (!wish || isLoading) return
    fulfil()
    void locate(wish.messageId, true, wish.words)
  }, [wish, isLoading, fulfil, locate])
}
