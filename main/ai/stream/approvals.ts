import { isDataApiNotFoundError } from '@shared/data/api/errors'
import { approvalIdOf, type MessagePart } from '@shared/data/message'

import { messageService } from '../../data/message/MessageService'

/** Tool calls of stored answers that wait for the user. */

/** The user has ended the turn instead of deciding. */
export function refuseApprovals(messageId: string): void {
  const reason = 'The user ended the turn'
  changeParts(messageId, (parts) => {
    const waiting = parts.filter((part) => 'state' in part && part.state === 'approval-requested')
    const decisions = waiting.map((part) => ({ approvalId: approvalIdOf(part)!, approved: false, reason }))
    // This also ends the waits in the timing.
    const decided = messageService.applyToolApprovalDecisions(messageId, decisions)?.parts ?? []
    return decided.map((part) =>
      'state' in part && part.state === 'approval-responded'
        ? ({
            ...part,
            state: 'output-denied',
            approval: { ...part.approval, approved: false },
          } as MessagePart)
        : part,
    )
  })
}

/** The turn that was to carry out the decisions could not begin, so the user is asked again. */
export function reopenApprovals(messageId: string): void {
  changeParts(messageId, (parts) => parts.map(reopenApproval))
}

export const reopenApproval = (part: MessagePart): MessagePart =>
  'state' in part && part.state === 'approval-responded'
    ? ({ ...part, state: 'approval-requested', approval: { id: approvalIdOf(part) } } as MessagePart)
    : part

function changeParts(messageId: string, change: (parts: MessagePart[]) => MessagePart[]): void {
  try {
    const parts = change(messageService.getById(messageId).data.parts)
    messageService.update(messageId, { data: { parts } })
  } catch (error) {
    // Somebody has deleted it: nothing waits there any more.
    if (!isDataApiNotFoundError(error)) throw error
  }
}
