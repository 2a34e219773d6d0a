import type { PermissionResult } from '@anthropic-ai/claude-agent-sdk'

import { Emitter } from '../../core/lifecycle'
import { loggerService } from '../../core/logger'

const logger = loggerService.withContext('ToolApprovalRegistry')

/** A call of a tool that waits for the person. */
interface ToolApproval {
  approvalId: string
  sessionId: string
  toolCallId: string
  toolName: string
  originalInput: Record<string, unknown>
  /** Where the question stands: in the answer that is coming, or in a message of its own. */
  presentation: 'stream' | 'message'
  /** The program takes the question back. */
  signal?: AbortSignal
  resolve(result: PermissionResult): void
}

interface ToolApprovalDecision {
  approved: boolean
  reason?: string
  updatedInput?: Record<string, unknown>
}

type ToolApprovalAddress = Pick<ToolApproval, 'sessionId' | 'toolCallId' | 'presentation'>

/** All questions that are open, by their ids. Each is answered exactly once, whatever happens. */
class ToolApprovalRegistry {
  private readonly settled = new Emitter<{ approval: ToolApproval } & ToolApprovalDecision>()
  /** However it came about: the question is not to be shown any more. */
  readonly onDidSettle = this.settled.event
  private readonly pending = new Map<string, ToolApproval & { forget(): void }>()

  get size(): number {
    return this.pending.size
  }

  register(approval: ToolApproval): void {
    const { approvalId, signal, resolve } = approval
    if (this.pending.has(approvalId)) {
      logger.warn('Duplicate approval registration — rejecting', { approvalId })
      return resolve(deny('Duplicate approval registration'))
    }
    if (signal?.aborted) return resolve(deny('Tool request was cancelled before approval'))
    const withdraw = () => void this.dispatch(approvalId, { approved: false, reason: 'aborted' })
    signal?.addEventListener('abort', withdraw, { once: true })
    this.pending.set(approvalId, {
      ...approval,
      forget: () => signal?.removeEventListener('abort', withdraw),
    })
  }

  peek(approvalId: string): ToolApprovalAddress | undefined {
    const approval = this.pending.get(approvalId)
    return approval && addressOf(approval)
  }

  /** Nothing when nobody waits for it any more. */
  dispatch(approvalId: string, decision: ToolApprovalDecision): ToolApprovalAddress | undefined {
    const approval = this.pending.get(approvalId)
    if (!approval) return undefined
    const { approved, reason = 'User denied permission for this tool', updatedInput } = decision
    this.settle(
      approval,
      approved ? { behavior: 'allow', updatedInput: updatedInput ?? approval.originalInput } : deny(reason),
    )
    return addressOf(approval)
  }

  /** Denies all that wait in a session; answers how many. */
  abort(sessionId: string, reason = 'session-aborted'): number {
    const approvals = [...this.pending.values()].filter((approval) => approval.sessionId === sessionId)
    for (const approval of approvals) this.settle(approval, deny(reason))
    const { length: count } = approvals
    if (count > 0) logger.info('Aborted pending approvals', { sessionId, count, reason })
    return count
  }

  clear(reason = 'service-shutdown'): number {
    const approvals = [...this.pending.values()]
    for (const approval of approvals) this.settle(approval, deny(reason))
    if (approvals.length > 0)
      logger.info('Cleared all pending approvals', { count: approvals.length, reason })
    return approvals.length
  }

  private settle(approval: ToolApproval & { forget(): void }, result: PermissionResult): void {
    this.pending.delete(approval.approvalId)
    approval.forget()
    approval.resolve(result)
    this.settled.fire({
      approval,
      ...(result.behavior === 'allow'
        ? { approved: true, updatedInput: result.updatedInput }
        : { approved: false, reason: result.message }),
    })
  }
}

export const toolApprovalRegistry = new ToolApprovalRegistry()

const deny = (message: string): PermissionResult => ({ behavior: 'deny', message })

const addressOf = ({ sessionId, toolCallId, presentation }: ToolApproval): ToolApprovalAddress => ({
  sessionId,
  toolCallId,
  presentation,
})
