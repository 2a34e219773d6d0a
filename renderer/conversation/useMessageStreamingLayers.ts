import type { MessagePart } from '@shared/data/message'
import type { StreamAnchor } from '@shared/data/cache'
import { useMemo } from 'react'

import type { UiMessage } from '@renderer/services/messages/messageListItem'

import type { LiveView } from './stream/ExecutionStreamOverlayService'
import { uiMessagesToPartsMap } from './tree/messageTree'

import type { StreamingLayers } from '@renderer/components/message-list/types'
import { useShared } from '@renderer/components/message-list/useShared'

interface LayersInput extends LiveView {
  /** The stored messages. */
  messages: readonly UiMessage[]
  /** The answers that are still coming. */
  executions: readonly StreamAnchor[]
}

/** Lays what is still coming over what is stored, and tells the two apart. */
export function useMessageStreamingLayers({ messages, overlay, executions, liveAssistants }: LayersInput): {
  partsByMessageId: Record<string, MessagePart[]>
  liveMessageIds: readonly string[]
  streamingLayers: StreamingLayers
} {
  const stored = useMemo(() => uiMessagesToPartsMap(messages), [messages])
  // With every frame there is another overlay, and there may be tens of thousands of stored messages: none is copied.
  const partsByMessageId = useMemo<Record<string, MessagePart[]>>(
    () => Object.assign(Object.create(stored), overlay),
    [stored, overlay],
  )
  const liveMessageIds = useShared(
    useMemo(
      () => [
        ...new Set([
          ...executions.map(({ anchorMessageId }) => anchorMessageId),
          ...liveAssistants.map(({ id }) => id),
        ]),
      ],
      [executions, liveAssistants],
    ),
  )
  // While an answer comes, what there is of it is stored now and then; that is no news for the others.
  const historyPartsByMessageId = useShared(
    useMemo(() => {
      const live = new Set(liveMessageIds)
      return Object.fromEntries(Object.entries(stored).filter(([id]) => !live.has(id)))
    }, [stored, liveMessageIds]),
  )
  const streamingLayers = useMemo(
    () => ({ historyPartsByMessageId, liveMessageIds }),
    [historyPartsByMessageId, liveMessageIds],
  )
  return { partsByMessageId, liveMessageIds, streamingLayers }
}
