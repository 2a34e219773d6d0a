import { extractAgentSessionId } from '@shared/data/agent'
import { serializeError } from '@shared/ai/serializedError'
import { isRecord } from '@shared/utils/isRecord'

import type { ApprovalResponse } from '../ai/core/toolApprovals'
import { isTracing } from '../ai/observability/spans'
import { endStaleAnswers } from '../ai/stream/endStaleAnswers'
import { PauseHolds } from '../ai/stream/PauseHolds'
import { application } from '../core/application'
import {
  BaseService,
  DependsOn,
  type Disposable,
  Emitter,
  Injectable,
  LifecycleState,
  Phase,
  ServicePhase,
} from '../core/lifecycle'
import { loggerService } from '../core/logger'
import { agentService, type AgentUpdated } from '../data/agent/AgentService'
import { agentSessionService } from '../data/agent/AgentSessionService'
import { agentChannelService } from '../data/channel/AgentChannelService'
import { giveAssistantFirstModel } from './builtin/builtinAgents'
import { claudeCodeWarmQueryManager } from './claudeCode/ClaudeCodeWarmQueryManager'
import { removeAgentDataDirectory } from './dataDirectory'
import { createAgentChatContextProvider } from './session/agentChatContextProvider'
import { closeApprovalCard, closeStaleApprovalCards } from './session/approvalCards'
import { LiveSession, type ToolTiming } from './session/LiveSession'
import { readUsualOptions } from './session/readUsualOptions'
import { forgetOwnModes, showOwnModes } from './session/sessionModes'
import { type AgentSessionRun, startAgentSessionRun } from './session/startAgentSessionRun'
import type { InteractionState, ToolApprovalRequest } from './settings/SessionContext'
import { toolApprovalRegistry } from './settings/toolApprovals'
import { prepareClaudeCodeWorkspaceDirectory } from './settings/workspaceDirectory'
import { sessionAnswers } from './session/AgentSessionMessageBackend'

const logger = loggerService.withContext('AgentSessionRuntimeService')

/** Each takes more than 100 MB, and starts again in half a second. */
const MOST_IDLE_PROGRAMS = 4

/**
 * Runs the sessions of agents: `application.get('AgentSessionRuntimeService')`.
 *
 * - `session/` has the turns, `claudeCode/` the program that answers them and the way to its models.
 * - `settings/` says with what the program is started: permissions, tool servers, prompt. What these decide, they ask
 *   of this service by the session's id, since a program may outlive the turn for which it was started.
 */
@Injectable('AgentSessionRuntimeService')
@ServicePhase(Phase.WhenReady)
@DependsOn(['AiStreamManager', 'AiService', 'ApiGatewayService', 'ClaudeCodeProcessManager', 'CacheService'])
export class AgentSessionRuntimeService extends BaseService {
  private readonly sessions = new Map<string, LiveSession>()
  private readonly unattendedRefusal = new Emitter<string>()
  /** In this session a call of a tool was refused only because nobody was there who could allow it. */
  readonly onDidRefuseUnattended = this.unattendedRefusal.event
  private readonly holds = new PauseHolds('AgentSessionRuntimeService', () => {
    for (const session of this.sessions.values()) session.launchNext()
  })
  private readonly provider = createAgentChatContextProvider((id) => this.open(id))

  protected override onInit(): void {
    endStaleAnswers(sessionAnswers)
    closeStaleApprovalCards()
    showOwnModes()
    const { provider } = this
    const find = (topicId: string) => this.sessions.get(extractAgentSessionId(topicId) ?? '')
    for (const disposable of [
      application.get('AiStreamManager').registerAgentTopics({
        provider,
        willContinueTopic: (topicId) => find(topicId)?.hasWaitingTurns ?? false,
        abortPendingTurn: (sessionId, reason) => this.sessions.get(sessionId)?.abortPending(reason),
      }),
      application.get('AiService').registerAgentTurns({
        openTurnStream: ({ sessionId, turnId, signal }) =>
          this.open(sessionId).openTurnStream(turnId, signal),
        respondToolApproval: (response) => this.respondToolApproval(response),
      }),
      toolApprovalRegistry.onDidSettle(({ approval, ...decision }) => {
        const { approvalId, toolCallId, presentation } = approval
        if (presentation === 'message') return closeApprovalCard({ approvalId, ...decision })
        const session = this.sessions.get(approval.sessionId)
        session?.closeToolApproval(approvalId, decision)
        if (session) application.get('AiStreamManager').resolveToolApproval(session.topicId, toolCallId)
        if (!decision.approved) session?.program.running?.connection.markDenied(toolCallId)
      }),
      application
        .get('PreferenceService')
        .subscribeChange('chat.default_model_id', (modelId) => giveAssistantFirstModel(modelId)),
      agentService.onAgentUpdated((update) => void this.followAgent(update)),
      agentChannelService.onDidChange(({ channelId }) => this.followChannel(channelId)),
      agentService.onAgentDeleted(({ agentId }) => void this.forgetAgent(agentId)),
      agentSessionService.onDidDelete((ids) => {
        forgetOwnModes(({ sessionId }) => ids.includes(sessionId))
        for (const id of ids) void this.closeSession(id)
      }),
    ]) {
      this.registerDisposable(disposable)
    }
  }

  protected override async onStop(): Promise<void> {
    await Promise.all([...this.sessions.keys()].map((id) => this.closeSession(id)))
    claudeCodeWarmQueryManager.clear()
    toolApprovalRegistry.clear()
  }

  // ---- sessions -------------------------------------------------------------------------------------------

  private open(id: string): LiveSession {
    const session =
      this.sessions.get(id) ??
      new LiveSession(id, () => this.isWriteQuiesced || this.state === LifecycleState.Stopping)
    // The one that was used last stands last.
    this.sessions.delete(id)
    this.sessions.set(id, session)
    const idle = [...this.sessions.values()].filter(({ program }) => program.isIdle)
    for (const { program } of idle.slice(0, -MOST_IDLE_PROGRAMS)) void program.close()
    return session
  }

  isSessionBusy(id: string): boolean {
    return this.sessions.get(id)?.isBusy ?? false
  }

  /** Ends its turn and its program; resolves when all that the program has started is gone. */
  async closeSession(id: string): Promise<void> {
    const session = this.sessions.get(id)
    if (!session) return
    application.get('AiStreamManager').pauseRuntimeTurn(session.topicId, 'session-closed')
    await session.stop()
    if (this.sessions.get(id) !== session || session.isBusy) return
    this.sessions.delete(id)
  }

  /** Starts the agent's program ahead of the first message. */
  async primeConnection(id: string): Promise<void> {
    try {
      const usual = readUsualOptions(id)
      // For developers, a program has to know from its start where it tells what it does.
      if (usual && !isTracing() && !this.isWriteQuiesced && !this.isSessionBusy(id)) {
        await prepareClaudeCodeWorkspaceDirectory(agentSessionService.getById(id))
        await this.open(id).prime(usual)
      }
    } catch (error) {
      logger.warn('Failed to prime agent session connection', { sessionId: id }, serializeError(error))
    }
  }

  /** A turn that no window has asked for: one of a channel or a task. */
  startAgentSessionRun = (run: AgentSessionRun) => startAgentSessionRun(this.provider, run)

  stopBackgroundTask = async (sessionId: string, taskId: string): Promise<boolean> =>
    (await this.sessions.get(sessionId)?.program.stopTask(taskId)) ?? false

  refreshContextUsageOnDemand = async (sessionId: string): Promise<void> =>
    this.sessions.get(sessionId)?.program.refreshContextUsage({ isAsked: true })

  /** To which message the tokens go that the session's program uses now. */
  getActiveUsageContext = (sessionId: string) => this.sessions.get(sessionId)?.getActiveUsageContext() ?? {}

  // ---- agents that change or go ---------------------------------------------------------------------------

  private async followAgent(update: AgentUpdated): Promise<void> {
    const { configuration = {} } = update.updates
    // The person has decided anew, also for sessions in which nobody has worked since the last start.
    if ('permission_mode' in configuration) forgetOwnModes(({ agentId }) => agentId === update.agentId)
    const sessions = [...this.sessions.values()].filter(({ id }) => isSessionOf(id, update.agentId))
    await Promise.all(sessions.map((session) => session.follow(update)))
  }

  /** It may have a permission mode of its own. */
  private followChannel(channelId: string): void {
    const agent = agentService.getAgent(agentChannelService.getChannel(channelId)?.agentId ?? '')
    if (agent) void this.followAgent({ agentId: agent.id, agent, updates: {} })
  }

  /** Its work ends, also in the sessions that it leaves behind, and so does its folder. */
  private async forgetAgent(agentId: string): Promise<void> {
    forgetOwnModes((own) => own.agentId === agentId)
    const ids = [...this.sessions.keys()].filter((id) => isSessionOf(id, agentId) || isSessionOf(id, null))
    try {
      await Promise.all(ids.map((id) => this.closeSession(id)))
      await removeAgentDataDirectory(application.getPath('feature.agents.data'), agentId)
    } catch (error) {
      logger.error('Failed to remove what a deleted agent has left', { agentId }, serializeError(error))
    }
  }

  // ---- for permissions and hooks --------------------------------------------------------------------------

  /** `isSubagent`: somebody asks whom the agent has sent. */
  getInteractionState(sessionId: string, asker?: { isSubagent: boolean }): InteractionState {
    const nobody: InteractionState = { currentTurn: 'none', userResponse: 'unavailable' }
    return this.sessions.get(sessionId)?.getInteractionState(asker) ?? nobody
  }

  /** Shows the question, or denies it where it can't be shown. Its answer comes to `toolApprovalRegistry`. */
  presentToolApproval(sessionId: string, request: ToolApprovalRequest): void {
    if (this.sessions.get(sessionId)?.presentToolApproval(request)) return
    const reason =
      request.presentation === 'message'
        ? 'Unable to present this approval request to the user'
        : 'The turn ended before this approval request could be presented'
    toolApprovalRegistry.dispatch(request.approvalId, { approved: false, reason })
  }

  /** What the person has said since the turn began; it counts as passed on. */
  takeSteers = (sessionId: string): string | undefined => this.sessions.get(sessionId)?.takeSteers()

  recordToolExecutionTiming = (sessionId: string, timing: ToolTiming): boolean =>
    this.sessions.get(sessionId)?.recordToolExecutionTiming(timing) ?? false

  tellUnattendedRefusal = (sessionId: string): void => this.unattendedRefusal.fire(sessionId)

  /** False when none of the sessions waits for it. */
  private respondToolApproval({ approvalId, approved, reason, updatedInput }: ApprovalResponse): boolean {
    const input = isRecord(updatedInput) && { updatedInput }
    return toolApprovalRegistry.dispatch(approvalId, { approved, reason, ...input }) !== undefined
  }

  // ---- quiet for a restore --------------------------------------------------------------------------------

  /** Turns that would follow by themselves wait until the hold is given back; running ones go on. */
  pause(reason?: string): Disposable {
    return this.holds.hold(reason)
  }

  get isWriteQuiesced(): boolean {
    return this.holds.isHeld
  }

  /** Turns are begun at once or not at all, so there is nothing of ours to wait for: AiStreamManager waits for them. */
  drainInFlight({ timeoutMs }: { timeoutMs: number }): Promise<{ stragglerIds: string[] }> {
    return this.holds.drain(() => [], timeoutMs)
  }

  listActiveWork() {
    return [...this.sessions.values()].filter(({ isBusy }) => isBusy).map((session) => session.describe())
  }
}

function isSessionOf(sessionId: string, agentId: string | null): boolean {
  try {
    return agentSessionService.getById(sessionId).agentId === agentId
  } catch {
    return false // It was deleted, too.
  }
}
