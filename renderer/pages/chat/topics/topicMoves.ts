import type { Anchor } from '@shared/data/api/order'
import type { Topic } from '@shared/data/topic'

import type { ItemDropPayload } from '@renderer/components/grouped-list'
import { findDropPlace } from '@renderer/shell/conversation-shell'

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

  const others = ordered.filter((other) => other !== topic && groupBy(other)?.id === drop.targetGroupId)
  const { orderKey, anchor } = findDropPlace(others, drop)
  return {
    topic,
    shown: { ...topic, assistantId, orderKey },
    anchor,
    ...(assistantId !== topic.assistantId && { assistantId }),
  }
}
