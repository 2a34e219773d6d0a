import { buildAgentSessionTopicId } from '@shared/data/agent'
import { isRecord } from '@shared/utils/isRecord'

import type { ApprovalResponse } from '../ai/core/toolApprovals'
import { application } from '../core/application'
import { BaseService, DependsOn, Injectable, Phase, ServicePhase } from '../core/lifecycle'
import { createAgentChatContextProvider } from './session/agentChatContextProvider'
import { LiveSession } from './session/LiveSession'
import type { InteractionState, ToolApprovalRequest } from './settings/SessionContext'
import { toolApprovalRegistry } from './settings/toolApprovals'

/**
 * Runs the sessions of agents: `application.get('AgentSessionRuntimeService')`.
 *
 * - `session/` has the turns, `claudeCode/` the program that answers them and the way to its models.
 * - `settings/` says with what the program is started: permissions, tool servers, prompt. What these decide, they ask
 *   of this service by the session's id, since a program may outlive the turn for which it was started.
 */
@Injectable('AgentSessionRuntimeService')
@ServicePhase(Phase.WhenReady)
@DependsOn(['AiStreamManager', 'AiService', 'ApiGatewayService', 'ClaudeCodeProcessManager'])
export class AgentSessionRuntimeService extends BaseService {
  private readonly sessions = new Map<string, LiveSession>()

  protected override onInit(): void {
    const provider = createAgentChatContextProvider(({ id }, agent) => {
      const session = this.sessions.get(id) ?? new LiveSession(id, agent.id)
      this.sessions.set(id, session)
      return session
    })
    this.registerDisposable(
      application.get('AiStreamManager').registerAgentTopics({
        provider,
        willContinueTopic: () => false,
        abortPendingTurn: () => {},
      }),
    )
    this.registerDisposable(
      application.get('AiService').registerAgentTurns({
        openTurnStream: ({ sessionId, turnId, signal }) => {
          const session = this.sessions.get(sessionId)
          if (!session) throw new Error(`Session ${buildAgentSessionTopicId(sessionId)} is not at work`)
          return session.openTurnStream(turnId, signal)
        },
        respondToolApproval: (response) => this.respondToolApproval(response),
      }),
    )
  }

  protected override async onStop(): Promise<void> {
    await Promise.all([...this.sessions.values()].map((session) => session.close()))
  }

  /** To which message the tokens go that the session's program uses now. */
  readGatewayTurn(sessionId: string) {
    const { assistantMessageId, options } = this.sessions.get(sessionId)?.currentTurn?.content ?? {}
    if (!assistantMessageId) return {}
    const { agentId } = this.sessions.get(sessionId)!
    return {
      usageContext: { source: { type: 'agent', id: agentId }, assistantMessageId },
      fastMode: options?.fastMode,
    }
  }

  // ---- for permissions and hooks --------------------------------------------------------------------------

  getInteractionState(sessionId: string): InteractionState {
    return (
      this.sessions.get(sessionId)?.getInteractionState() ?? {
        currentTurn: 'none',
        userResponse: 'unavailable',
      }
    )
  }

  /** Shows the question, or denies it where it can't be shown. Its answer comes to `toolApprovalRegistry`. */
  presentToolApproval(sessionId: string, request: ToolApprovalRequest): void {
    if (this.sessions.get(sessionId)?.presentToolApproval(request)) return
    const reason = 'The turn ended before this approval request could be presented'
    toolApprovalRegistry.dispatch(request.approvalId, { approved: false, reason })
  }

  /** False when none of the sessions asked this. */
  private respondToolApproval({ approvalId, ...decision }: ApprovalResponse): boolean {
    const { approved, reason, updatedInput } = decision
    const asked = toolApprovalRegistry.dispatch(approvalId, {
      approved,
      reason,
      ...(isRecord(updatedInput) && { updatedInput }),
    })
    if (!asked) return false
    const topicId = buildAgentSessionTopicId(asked.sessionId)
    application.get('AiStreamManager').resolveToolApproval(topicId, asked.toolCallId)
    return true
  }
}
