import { serializeError } from '@shared/ai/serializedError'

import { loggerService } from '../../core/logger'
import { agentSessionMessageService } from '../../data/agent/AgentSessionMessageService'
import { ClaudeCodeRuntimeConnection } from '../claudeCode/ClaudeCodeRuntimeConnection'
import {
  claudeCodeWarmQueryManager,
  type WarmProgram,
  type WarmStart,
} from '../claudeCode/ClaudeCodeWarmQueryManager'
import { deriveConnectionConfig } from '../claudeCode/connectionConfig'
import type { BackgroundTask, ConnectionEvent } from '../claudeCode/ConnectionEvent'
import type { Sender } from '../settings/permissionModes'
import { buildClaudeCodeQueryRequestForAgentSession, type QueryRequest } from '../settings/queryRequest'
import { toolApprovalRegistry } from '../settings/toolApprovals'
import { keepOwnMode, readMode, senderOf } from './sessionModes'
import { SessionState } from './SessionState'
import type { TurnContent, TurnRequest } from './Turn'

const logger = loggerService.withContext('AgentSessionRuntimeService')

/** Without work a program is ended after this time. */
const IDLE_TTL_MS = 5 * 60_000
const CONTEXT_USAGE_EVERY_MS = 2_000

interface RunningProgram {
  connection: ClaudeCodeRuntimeConnection
  usageCapture: QueryRequest['usageCapture']
  /** The agent has a tool that reads attached files by their handles. */
  canReadAttachments: boolean
}

interface BackgroundWork {
  isHeadless: boolean
  /** Who began it, and who has come since and may have begun more of it. */
  senders: Sender[]
  ended: PromiseWithResolvers<void>
}

interface Surroundings {
  sessionId: string
  onEvent(event: ConnectionEvent): void
  /** A turn runs, or will by itself. */
  isBusy(): boolean
  /** Its program was ended for want of work. */
  onIdle(): void
  /** Of the running turn, or of the last one. */
  getContent(): TurnContent | undefined
}

/**
 * The one program of a session: started when it is needed, kept from turn to turn as long as it fits, ended when nobody
 * needs it any more. Windows see in the cache what it does beside its answers.
 */
export class SessionProgram {
  readonly state: SessionState
  running: RunningProgram | undefined
  /** With it the next program goes on. */
  resumeToken: string | undefined
  /** Something works on after the turn that began it. */
  background: BackgroundWork | undefined
  private connecting: Promise<unknown> = Promise.resolve()
  private closing: Promise<unknown> = Promise.resolve()
  private idleTimer: NodeJS.Timeout | undefined
  private contextUsageReadAt = 0
  private fitting: Promise<unknown> = Promise.resolve()

  constructor(private readonly session: Surroundings) {
    const { sessionId } = session
    this.state = new SessionState(sessionId)
    this.resumeToken = agentSessionMessageService.getLastRuntimeResumeToken(sessionId) ?? undefined
  }

  // ---- from its start to its end ------------------------------------------------------------------------

  /** One after the other: two programs in one conversation would spoil it. */
  connect(turn: TurnRequest, traceEnv?: Record<string, string>): Promise<RunningProgram> {
    const connected = this.connecting.then(() => this.ensureConnection(turn, traceEnv))
    // Whoever asked hears of a failure. The program itself isn't kept here: it holds its tool servers beyond its end.
    const settle = () => {}
    this.connecting = connected.then(settle, settle)
    return connected
  }

  private async ensureConnection(
    turn: TurnRequest,
    traceEnv?: Record<string, string>,
  ): Promise<RunningProgram> {
    clearTimeout(this.idleTimer)
    if (this.running && !(await this.fits(turn))) {
      await this.untilWorkEnds()
      await this.close()
    }
    await this.closing
    if (this.running) return this.running
    const { sessionId, onEvent } = this.session
    const wanted = await buildClaudeCodeQueryRequestForAgentSession(sessionId, turn)
    const { resumeToken } = this
    const warm = await this.takeWarm({ request: wanted, resumeToken }, traceEnv)
    if (warm) wanted.close()
    const request = warm?.request ?? wanted
    const connection: ClaudeCodeRuntimeConnection = new ClaudeCodeRuntimeConnection({
      sessionId,
      request,
      resumeToken,
      traceEnv,
      warm,
      onEvent: (event) => {
        if (this.running?.connection !== connection) return
        this.follow(event)
        onEvent(event)
      },
    })
    const { usageCapture, options: program } = request
    const canReadAttachments = 'assistant-files' in (program.mcpServers ?? {})
    const running = { connection, usageCapture, canReadAttachments }
    this.running = running
    await connection.start()
    // The person may have taken rights from the agent meanwhile.
    await this.fits(turn)
    void this.publishCommands(running)
    return running
  }

  /** Nobody has told it yet how to tell developers what it does. */
  private async takeWarm(wanted: WarmStart, traceEnv: object | undefined): Promise<WarmProgram | undefined> {
    const { sessionId } = this.session
    if (!traceEnv) return claudeCodeWarmQueryManager.consume(sessionId, wanted)
    claudeCodeWarmQueryManager.clear(sessionId)
    return undefined
  }

  /** Another program would end what works on in the background. Subagents come to their end; a server may not. */
  private async untilWorkEnds(): Promise<void> {
    const endless = this.state.get('background_tasks')?.find(({ type }) => !/agent|workflow/.test(type))
    if (this.background && endless) {
      throw new Error(
        `The agent was set up anew, and "${endless.description}" still runs with its former settings. Stop that first, or take the settings back.`,
      )
    }
    await this.background?.ended.promise
  }

  /**
   * Whether the running program can go on under these settings. What the agent may do is changed at once. One after the
   * other: the last word of the person holds.
   */
  fits(turn: TurnRequest): Promise<boolean> {
    const fits = this.fitting.then(() => this.reconcile(turn))
    this.fitting = fits
    return fits
  }

  private async reconcile(turn: TurnRequest): Promise<boolean> {
    const { sessionId } = this.session
    try {
      const config = await deriveConnectionConfig(sessionId, turn.options)
      const { background, running } = this
      if (!running) return true
      const { connection } = running
      const sender = senderOf(turn)
      background?.senders.push(sender)
      const facts = { ...sender, background: background?.senders, running: connection.turnMode }
      const verdict = await connection.reconcile(config, readMode(sessionId, facts))
      this.showRunningMode()
      return verdict !== 'rebuild'
    } catch (error) {
      logger.warn('Connection reconcile threw; starting anew', { sessionId }, serializeError(error))
      return false
    }
  }

  private showRunningMode(): void {
    if (this.running && !this.isIdle) this.state.set('running_mode', this.running.connection.permissionMode)
    else this.state.remove('running_mode')
  }

  /** It runs, and has nothing to do. */
  get isIdle(): boolean {
    return this.running !== undefined && !this.session.isBusy() && !this.background
  }

  /** It is ended if nobody asks for it again. */
  rest(): void {
    clearTimeout(this.idleTimer)
    this.showRunningMode()
    if (!this.isIdle) return
    this.idleTimer = setTimeout(() => void this.endIdle(), IDLE_TTL_MS).unref()
  }

  /** Another one waits for whoever comes back to a conversation. */
  private async endIdle(): Promise<void> {
    const hasWorked = this.resumeToken !== undefined && this.session.getContent() !== undefined
    await this.close()
    if (hasWorked && !this.running) this.session.onIdle()
  }

  /** Resolves when the program and all that it has started are gone. */
  close(): Promise<unknown> {
    const { running } = this
    this.forget()
    const closed = running?.connection.close().catch((error: unknown) => {
      const { sessionId } = this.session
      logger.warn('Agent runtime connection close failed', { sessionId }, serializeError(error))
    })
    this.closing = Promise.all([this.closing, closed])
    return this.closing
  }

  private forget(): void {
    clearTimeout(this.idleTimer)
    this.running = undefined
    toolApprovalRegistry.abort(this.session.sessionId, 'stream-ended')
    this.endBackgroundWork()
    this.state.remove('slash_commands', 'background_tasks', 'task_events', 'api_retry', 'compaction')
  }

  // ---- what it does beside its answers --------------------------------------------------------------------

  private follow(event: ConnectionEvent): void {
    const { state } = this
    const now = () => new Date().toISOString()
    switch (event.type) {
      case 'end':
        return this.forget()
      case 'resume-token':
        this.resumeToken = event.resumeToken
        return
      case 'permission-mode':
        return this.followMode(event.permissionMode)
      case 'background-work':
        return event.isActive ? this.beginBackgroundWork() : this.endBackgroundWork()
      case 'background-tasks':
        return state.set('background_tasks', event.tasks.map(this.withToolCall))
      case 'task-event': {
        const events = state.get('task_events') ?? {}
        const { taskId } = event.data
        state.set('task_events', { ...events, [taskId]: { ...events[taskId], ...event.data } })
        // The list may come before the event that names the call.
        const tasks = state.get('background_tasks')
        if (!tasks?.some(({ id, toolCallId }) => id === taskId && !toolCallId)) return
        return state.set('background_tasks', tasks.map(this.withToolCall))
      }
      case 'api-retry':
        return state.set('api_retry', { ...event.retry, status: 'retrying', startedAt: now() })
      case 'compaction-start':
        return state.set('compaction', { status: 'compacting', startedAt: now() })
      case 'compaction-end':
        state.set('compaction', { status: 'idle' })
        return void this.refreshContextUsage()
      case 'commands':
        return state.set('slash_commands', withoutUseless(event.commands))
      case 'response-start':
        return state.remove('api_retry')
      case 'turn-complete':
        state.remove('api_retry')
        return void this.refreshContextUsage()
    }
  }

  private followMode(permissionMode: string): void {
    const content = this.session.getContent()
    // Without a person it can neither begin to plan nor end it.
    if (!content || content.headless) return
    keepOwnMode(this.session.sessionId, content.messageSnapshot.id, permissionMode)
    // The person may have taken rights from it in that very moment.
    void this.fits(content)
  }

  /** By the call that has begun a task people find what it does. */
  private withToolCall = (task: BackgroundTask): BackgroundTask => {
    const toolCallId = this.state.get('task_events')?.[task.id]?.['toolUseId']
    return typeof toolCallId === 'string' ? { ...task, toolCallId } : task
  }

  private beginBackgroundWork(): void {
    clearTimeout(this.idleTimer)
    const content = this.session.getContent()
    this.background ??= {
      isHeadless: content?.headless ?? true,
      senders: content ? [senderOf(content)] : [],
      ended: Promise.withResolvers(),
    }
  }

  private endBackgroundWork(): void {
    this.background?.ended.resolve()
    this.background = undefined
    this.rest()
  }

  /** False when there is no such task any more. */
  async stopTask(taskId: string): Promise<boolean> {
    const isKnown = this.state.get('background_tasks')?.some(({ id }) => id === taskId)
    if (!this.running || !isKnown) return false
    await this.running.connection.stopTask(taskId)
    return true
  }

  async refreshContextUsage({ isAsked = false } = {}): Promise<void> {
    const { running } = this
    if (!running || (isAsked && Date.now() < this.contextUsageReadAt + CONTEXT_USAGE_EVERY_MS)) return
    this.contextUsageReadAt = Date.now()
    try {
      const usage = await running.connection.getContextUsage()
      if (!usage || running !== this.running) return
      const { gridRows: _, ...figures } = usage
      this.state.set('context_usage', figures)
    } catch (error) {
      logger.warn('Failed to refresh agent session context usage', serializeError(error))
    }
  }

  private async publishCommands(running: RunningProgram): Promise<void> {
    try {
      const commands = await running.connection.getSupportedCommands()
      if (commands && running === this.running) this.state.set('slash_commands', withoutUseless(commands))
    } catch (error) {
      logger.warn('Failed to refresh agent session slash commands', serializeError(error))
    }
  }
}

/**
 * Ours to carry out, for the terminal alone, about files that the program doesn't read here, or in need of tools that
 * nobody has: most of these would say that it is done, and nothing would have changed.
 */
const USELESS_COMMANDS = new Set(
  `clear rename fast model effort autocompact mcp agents list-agents
  color focus output-style plugin-authoring heapdump insights team-onboarding
  config update-config fewer-permission-prompts auto-mode-setup doctor reload-plugins reload-skills
  loop deep-research workflow-authoring workflow-launch-exec __remote-workflow`.split(/\s+/),
)

const withoutUseless = (commands: readonly { name: string; description: string }[]) =>
  commands.flatMap(({ name, description }) => (USELESS_COMMANDS.has(name) ? [] : { name, description }))
