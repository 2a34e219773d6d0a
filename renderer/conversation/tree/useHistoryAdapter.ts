import { useMemo } from 'react'

import { useLatest } from '@renderer/hooks/useLatest'
import { loggerService } from '@renderer/services/LoggerService'
import type { UiMessage } from '@renderer/services/messages/messageListItem'

import { addToBranch, reservedUIMessageToBranchMessage } from './reservedMessages'
import type { TopicMessages } from './useTopicMessages'

const logger = loggerService.withContext('useHistoryAdapter')

/** Shows what a turn has reserved before it is read, and takes it back when the turn could not begin. */
export interface HistoryAdapter {
  seedReservedMessages: (messages: readonly UiMessage[]) => Promise<void>
  rollback: () => Promise<void>
}

export function useHistoryAdapter(
  topicId: string,
  { change, refresh }: Pick<TopicMessages, 'change' | 'refresh'>,
): HistoryAdapter {
  // A turn may outlast the user's stay in the topic; the list then shows another one.
  const shownTopicId = useLatest(topicId)
  return useMemo(
    () => ({
      async seedReservedMessages(messages) {
        if (shownTopicId.current !== topicId) return
        const stored = messages.map((message) => reservedUIMessageToBranchMessage(topicId, message).message)
        change((branch) => addToBranch(branch, stored))
      },
      async rollback() {
        if (shownTopicId.current === topicId) await refresh()
      },
    }),
    [topicId, shownTopicId, change, refresh],
  )
}

/** The turn runs already: whoever took a failure here for one of the turn would ask, and pay, a second time. */
export async function showReservedMessages(
  adapter: Pick<HistoryAdapter, 'seedReservedMessages'>,
  { reservedMessages = [] }: { reservedMessages?: readonly UiMessage[] },
): Promise<void> {
  if (reservedMessages.length === 0) return
  try {
    await adapter.seedReservedMessages(reservedMessages)
  } catch (error) {
    logger.warn('Failed to show the messages of a turn that has begun', error)
  }
}
