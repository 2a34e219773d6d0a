import { useTopicStreamSlice } from '@renderer/hooks/topics'
import type { MessageListItem } from '@renderer/services/messages/messageListItem'

/** Whether the topic's running turn writes into this message, or waits at it for the user's consent. */
export function useIsActiveTurnTarget({
  id,
  topicId,
  status,
}: Pick<MessageListItem, 'id' | 'topicId' | 'status'>): boolean {
  const isAnchor = ({ anchorMessageId }: { anchorMessageId?: string }) => anchorMessageId === id
  const isAtTurn = useTopicStreamSlice(
    topicId,
    (turn) =>
      turn !== undefined && [...turn.activeExecutions, ...turn.awaitingApprovalAnchors].some(isAnchor),
  )
  return status === 'pending' || isAtTurn
}
