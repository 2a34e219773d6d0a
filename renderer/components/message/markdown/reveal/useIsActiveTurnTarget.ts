import { useTopicStreamStatus } from '@renderer/hooks/topics'
import type { MessageListItem } from '@renderer/services/messages/messageListItem'

/** Whether the topic's running turn writes into this message, or waits at it for the user's consent. */
export function useIsActiveTurnTarget({
  id,
  topicId,
  status,
}: Pick<MessageListItem, 'id' | 'topicId' | 'status'>): boolean {
  const { activeExecutions, awaitingApprovalAnchors } = useTopicStreamStatus(topicId)
  const isAnchor = ({ anchorMessageId }: { anchorMessageId?: string }) => anchorMessageId === id
  return status === 'pending' || activeExecutions.some(isAnchor) || awaitingApprovalAnchors.some(isAnchor)
}
