import { useEffect } from 'react'

import { useWishedMessage } from '../navigation/wishedMessage'

/** Shows the message for which the search has opened this tab. */
export function useShowWishedMessage(
  topicId: string,
  isLoading: boolean,
  locate: (messageId: string) => Promise<void>,
): void {
  const { messageId, fulfil } = useWishedMessage(topicId)
  useEffect(() => {
    if (messageId === undefined || isLoading) return
    fulfil()
    void locate(messageId)
  }, [messageId, isLoading, fulfil, locate])
}
