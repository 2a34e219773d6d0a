import { serializeError } from '@shared/ai/serializedError'
import type { ApprovalDecision } from '@shared/data/message'

import { loggerService } from '../../core/logger'
import { messageService } from '../../data/message/MessageService'

const logger = loggerService.withContext('AiService')

/** The user's answer to a tool call that waits for consent. */
export interface ApprovalResponse extends ApprovalDecision {
  topicId?: string
  /** The message that holds the call. */
  anchorId?: string
}

/** Whoever runs the turns of topics. */
export interface TopicTurns {
  /** Whether the message is being written. */
  isAnswering(topicId: string, messageId: string): boolean
  /** Goes on with a message whose calls are answered, at once or after the running turn; answers whether it will. */
  continueTurn(turn: ContinuedTurn): Promise<boolean>
}

export interface ContinuedTurn {
  topicId: string
  parentAnchorId: string
  approvalDecisions: ApprovalDecision[]
  /** The window that follows it. */
  windowId: string
}

/**
 * Stores the answer and, once no call of the message waits any more, has the turn go on. False means that the call was
 * not carried out; the same answer may then be given again.
 */
export async function respondToolApproval(
  { topicId, anchorId, ...decision }: ApprovalResponse,
  turns: TopicTurns | undefined,
  windowId: string | null,
): Promise<boolean> {
  const { approvalId } = decision
  if (!topicId || !anchorId) {
    logger.warn('Tool-approval response had no live registry entry and no anchor context', { approvalId })
    return false
  }
  if (!turns || turns.isAnswering(topicId, anchorId)) {
    logger.warn(
      'Tool-approval response arrived while a stream is live — refusing to avoid a swallowed continuation',
      { topicId, approvalId },
    )
    return false
  }
  const result = messageService.applyToolApprovalDecisions(anchorId, [decision])
  if (!result) {
    logger.warn('Tool-approval response anchor is missing or deleted', { anchorId, approvalId })
    return false
  }
  const { parts, appliedApprovalIds, alreadySettledApprovalIds } = result
  const isAnyCall = (state: string) => parts.some((part) => 'state' in part && part.state === state)
  // An answered call that nobody has carried out: the first answer came, but its turn could not go on.
  const isStranded = isAnyCall('approval-responded')
  if (appliedApprovalIds.length === 0 && alreadySettledApprovalIds.includes(approvalId) && !isStranded) {
    logger.info('Ignoring duplicate tool-approval response for an already-settled approval', { approvalId })
    return true
  }
  if (isAnyCall('approval-requested')) return true
  if (!windowId) {
    logger.warn('Tool-approval continuation skipped: no caller window', { topicId, approvalId })
    return false
  }
  try {
    return await turns.continueTurn({
      topicId,
      parentAnchorId: anchorId,
      approvalDecisions: [decision],
      windowId,
    })
  } catch (error) {
    logger.warn(
      'Tool-approval continuation dispatch failed (likely raced a live submit)',
      serializeError(error),
    )
    return false
  }
}
