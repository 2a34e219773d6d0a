import { type AgentSession, buildAgentSessionTopicId } from '@shared/data/agent'
import { useMemo } from 'react'

import { type RendererTopic, TopicType } from '@renderer/hooks/topics'

/** Message views know conversations as topics. */
export function useSessionTopic({ id, name, createdAt, updatedAt, orderKey }: AgentSession): RendererTopic {
  return useMemo(
    () => ({
      id: buildAgentSessionTopicId(id),
      type: TopicType.Session,
      name,
      isNameManuallyEdited: false,
      assistantId: null,
      activeNodeId: null,
      traceId: null,
      orderKey,
      createdAt,
      updatedAt,
      messages: [],
      pinned: false,
    }),
    [id, name, createdAt, updatedAt, orderKey],
  )
}
