import { buildAgentSessionTopicId } from '@shared/data/agent'
import { useMemo } from 'react'

import { useExecutionOverlay } from '@renderer/conversation/stream/useExecutionOverlay'
import { useAgentSessionParts } from '@renderer/hooks/agents'
import type { UiMessage } from '@renderer/services/messages/messageListItem'

/** The messages of a session as they are now, with what is still coming. Changes with every frame meanwhile. */
export function useLiveMessages(sessionId: string): readonly UiMessage[] {
  const { messages } = useAgentSessionParts(sessionId)
  const { overlay, liveAssistants } = useExecutionOverlay(buildAgentSessionTopicId(sessionId))
  return useMemo(() => {
    if (liveAssistants.length === 0) return messages
    const stored = messages.map((message) => {
      const parts = overlay[message.id]
      return parts ? { ...message, parts } : message
    })
    const known = new Set(messages.map(({ id }) => id))
    return [...stored, ...liveAssistants.filter(({ id }) => !known.has(id))]
  }, [messages, overlay, liveAssistants])
}
