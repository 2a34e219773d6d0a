import { useMemo, useSyncExternalStore } from 'react'

import { FollowupQueue, type SendFollowup } from './FollowupQueue'

/** They go on while their conversation isn't shown. */
const queues = new Map<string, FollowupQueue>()

/** What waits in a conversation. `send` works without the component, and is that of the first call. */
export function useFollowupQueue(topicId: string, send: SendFollowup) {
  const queue = useMemo(() => {
    const known = queues.get(topicId) ?? new FollowupQueue(topicId, send)
    queues.set(topicId, known)
    return known
  }, [topicId, send])
  return { queue, ...useSyncExternalStore(queue.subscribe, queue.getState) }
}

/** What waits for the turn that the person ends must not begin another one. */
export const stopFollowups = (topicId: string): void => queues.get(topicId)?.stop()
