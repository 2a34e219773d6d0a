import { z } from 'zod'

import { isToolUIPart, type MessagePart, type ToolPart } from './parts'
import { mergeMessageRuntimeStats, type MessageStats, type RuntimeSpan } from './stats'

/** The user's decision on a tool call that needs approval. */
export const ApprovalDecisionSchema = z.object({
  approvalId: z.string().min(1),
  approved: z.boolean(),
  reason: z.string().optional(),
  /** Replaces the input of the call. */
  updatedInput: z.unknown().optional(),
})
export type ApprovalDecision = z.infer<typeof ApprovalDecisionSchema>

export function approvalIdOf(part: MessagePart): string | undefined {
  return isToolUIPart(part) ? part.approval?.id : undefined
}

/** Applies the decisions to a copy of the list; calls that no longer wait stay as they are. */
export function applyApprovalDecisions(
  parts: readonly MessagePart[],
  decisions: readonly ApprovalDecision[],
): MessagePart[] {
  const decisionOf = new Map(decisions.map((decision) => [decision.approvalId, decision]))
  return parts.map((part) => {
    const decision = decisionOf.get(approvalIdOf(part) ?? '')
    if (!decision || !isToolUIPart(part) || part.state !== 'approval-requested') return part
    const { approvalId: id, approved, reason, updatedInput } = decision
    return {
      ...part,
      input: updatedInput === undefined ? part.input : updatedInput,
      state: 'approval-responded',
      approval: reason === undefined ? { id, approved } : { id, approved, reason },
    } as ToolPart
  })
}

/** Ends the wait for an approval in the message's timing. Returns the same object when none was open. */
export function completeApprovalWait(
  stats: MessageStats | undefined,
  approvalId: string,
  completedAt: number,
): MessageStats | undefined {
  const timing = stats?.runtimeTiming
  if (!timing) return stats
  const isWaiting = (span: RuntimeSpan) =>
    span.kind === 'approval-wait' && span['approvalId'] === approvalId && span.completedAt === undefined
  if (!timing.spans.some(isWaiting)) return stats
  const spans = timing.spans.map((span) =>
    isWaiting(span) ? { ...span, completedAt: Math.max(span.startedAt, completedAt) } : span,
  )
  return mergeMessageRuntimeStats(stats, { runtimeTiming: { ...timing, spans } })
}
