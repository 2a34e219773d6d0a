import { useMemo, useSyncExternalStore } from 'react'

import { FollowupQueue, queues, type SendFollowup } from './FollowupQueue'

/** What waits in a conversation. `send` works without the component, and is that of the first call. */
export function useFollowupQueue(topicId: string, send: SendFollowup) {
  const queue = useMemo(() => queues.get(topicId) ?? new FollowupQueue(topicId, send), [topicId, send])
  return { queue, ...useSyncExternalStore(queue.subscribe, queue.getState) }
}

/** What waits for the turn that the person ends must not begin another one. */
export const stopFollowups = (topicId: string): void => queues.get(topicId)?.stop()
