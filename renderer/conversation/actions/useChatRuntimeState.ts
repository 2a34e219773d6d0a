import { useEffect } from 'react'

import { handOverStoredAnswers } from '../stream/handOver'
import { keepShownParts } from '../tree/reservedMessages'
import { useHistoryAdapter } from '../tree/useHistoryAdapter'
import type { TopicMessages } from '../tree/useTopicMessages'
import { useConversationRuntime } from '../useConversationRuntime'

/** Sends and stops turns of a topic, and lets stored answers take the place of live ones. */
export function useChatRuntimeState({ topicId, history }: { topicId: string; history: TopicMessages }) {
  const runtime = useConversationRuntime(topicId, useHistoryAdapter(topicId, history))
  const { change, refresh } = history
  useEffect(
    () =>
      handOverStoredAnswers(topicId, (answers) => {
        change(({ items }) => keepShownParts(items, answers))
        return refresh()
      }),
    [topicId, change, refresh],
  )
  return runtime
}
