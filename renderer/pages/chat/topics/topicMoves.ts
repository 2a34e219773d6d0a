import type { Anchor } from '@shared/data/api/order'
import type { Topic } from '@shared/data/topic'

import type { ItemDropPayload } from '@renderer/components/grouped-list'

import { getAssistantIdFromGroup, type GroupedTopics } from './groups'

export interface TopicMove {
  topic: Topic
  /** As it stands in the list until the store has answered. */
  shown: Topic
  anchor: Anchor
  /** Absent: it stays with its assistant. */
  assistantId?: string
}

type Drop = Pick<ItemDropPayload, 'activeId' | 'overId' | 'overType' | 'position' | 'targetGroupId'>

/** What a drop in the list that is grouped by assistant means; null when it means nothing. */
export function planTopicMove({ ordered, groupBy }: GroupedTopics, drop: Drop): TopicMove | null {
  const topic = ordered.find(({ id }) => id === drop.activeId)
  const assistantId = getAssistantIdFromGroup(drop.targetGroupId)
  if (!topic || assistantId === undefined) return null

  const group = ordered.filter((other) => other !== topic && groupBy(other)?.id === drop.targetGroupId)
  const over = drop.overType === 'item' ? group.findIndex(({ id }) => id === drop.overId) : -1
  // Over a header: to the end.
  const place = over < 0 ? group.length : drop.position === 'before' ? over : over + 1
  const [previous, next] = [group[place - 1], group[place]]
  return {
    topic,
    // Any key between those of its neighbours will do.
    shown: { ...topic, assistantId, orderKey: previous ? `${previous.orderKey}\u0001` : '' },
    anchor: previous ? { after: previous.id } : next ? { before: next.id } : { position: 'last' },
    ...(assistantId !== topic.assistantId && { assistantId }),
  }
}
