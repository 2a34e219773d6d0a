import { v7 } from 'uuid'

import type { ChatChunk } from '@shared/ai/chat'
import { serializeError } from '@shared/ai/serializedError'
import { buildAgentSessionTopicId } from '@shared/data/agent'

import { prepareTraceEnv } from '../../ai/observability/OtlpReceiver'
import type { StreamListener } from '../../ai/stream/StreamListener'
import { application } from '../../core/application'
import { loggerService } from '../../core/logger'
import { agentService, type AgentUpdated } from '../../data/agent/AgentService'
import { agentSessionMessageService } from '../../data/agent/AgentSessionMessageService'
import { claudeCodeWarmQueryManager } from '../claudeCode/ClaudeCodeWarmQueryManager'
import type { ConnectionEvent } from '../claudeCode/ConnectionEvent'
import { textOf, toSdkContent } from '../claudeCode/userMessage'
import type { InteractionState, ToolApprovalRequest } from '../settings/SessionContext'
import { openApprovalCard } from './approvalCards'
import { BackgroundFlows } from './BackgroundFlows'
import { describeAgent, sourceOf } from './describeAgent'
import { followEnd, prepareModel, reservedAnswer, storeAnswer, traceContextOf } from './prepareModel'
import { recordInvocation } from './recordInvocation'
import { readChannelMode } from './sessionModes'
import { SessionProgram } from './SessionProgram'
import { findUnheard, noteHeard, noteUnheard } from './unheardMessages'
import { isSameTurnOptions, Turn, type TurnContent, type TurnOptions } from './Turn'

const logger = loggerService.withContext('AgentSessionRuntimeService')

/**
 * A session at work, or one that was a moment ago.
 *
 * One turn at a time has the topic's stream (`current`), the others wait behind it. The program answers one turn at a
 * time, too (`speaker`), and may be ahead: what it says then waits in its turn. So it can speak by itself, when work in
 * the background has come to an end, and it can be told something in the middle of a turn (`takeSteers`), after which
 * its words belong to the next one.
 */
export class LiveSession {
  readonly topicId: string
  readonly program: SessionProgram
  private readonly flows: BackgroundFlows
  private current: Turn | undefined
  private waiting: Turn[] = []
  private speaker: Turn | undefined
  /** What the program was told in the middle of a turn; its next words answer it. */
  private injected: Turn[] = []
  private last: TurnContent | undefined

  constructor(
    readonly id: string,
    /** A backup is being restored: nothing new may begin. */
    private readonly isPaused: () => boolean,
  ) {
    this.topicId = buildAgentSessionTopicId(id)
    this.flows = new BackgroundFlows(id)
    this.program = new SessionProgram({
      sessionId: id,
      onEvent: (event) => this.handleEvent(event),
      isBusy: () => this.isBusy,
      onIdle: () => {
        if (!this.isPaused()) void claudeCodeWarmQueryManager.prewarmAgentSession(id)
      },
      getContent: () => this.speaker?.content ?? this.last,
    })
  }

  /** A turn runs, or will by itself. */
  get isBusy(): boolean {
    return this.current !== undefined || this.speaker !== undefined || this.hasWaitingTurns
  }

  get hasWaitingTurns(): boolean {
    return this.waiting.length > 0
  }

  describe() {
    const [turn, speaking] = [this.current, this.speaker].map((at) => (at ? 'live' : '-'))
    return { id: this.id, summary: `turn=${turn} pending=${this.waiting.length} speaking=${speaking}` }
  }

  // ---- turns --------------------------------------------------------------------------------------------

  /** For a session that isn't busy. Whoever prepares the turn gives it its stream. */
  begin(content: TurnContent): Turn {
    if (content.userMessage) noteUnheard(this.id, content.userMessage.id)
    this.current = new Turn(content)
    return this.current
  }

  /** For a busy one: the message is answered after the running turn, or within it. */
  enqueue(content: TurnContent): void {
    if (content.userMessage) noteUnheard(this.id, content.userMessage.id)
    this.waiting.push(new Turn({ ...content, isSteer: true }))
    this.launchNext()
  }

  listenersOf = (turn: Turn): StreamListener[] => [
    storeAnswer(this, turn.content, () => this.program.resumeToken),
    followEnd(this.id, () => this.leave(turn)),
    // Nobody in the chat asked for it, and so nobody there listens yet.
    ...(turn.content.headless && !turn.content.userMessage
      ? (application.getReady('ChannelManager')?.followSession(this.id) ?? [])
      : []),
  ]

  openTurnStream(turnId: string, signal?: AbortSignal): ReadableStream<ChatChunk> {
    const turn = this.current
    if (turn?.id !== turnId) throw new Error(`No active agent runtime turn ${turnId} for session ${this.id}`)
    signal?.addEventListener('abort', () => void this.stop(), { once: true })
    return new ReadableStream({
      start: (reader) => {
        turn.open(reader)
        if (turn.isBegun) return
        this.ask(turn).catch((error: unknown) => {
          // The person reads that it failed, and says it again.
          noteHeard([turn.content.userMessage!])
          turn.end({ error })
        })
      },
      cancel: () => turn.end(),
    })
  }

  private async ask(turn: Turn): Promise<void> {
    const { options, userMessage, isSteer } = turn.content
    const traceEnv = await prepareTraceEnv(traceContextOf(this, turn))
    const { connection, canReadAttachments } = await this.program.connect(turn.content, traceEnv)
    const { modelId } = options
    const waiting = [...this.waiting, ...this.injected].flatMap(
      ({ content }) => content.userMessage?.id ?? [],
    )
    const said = [...findUnheard(userMessage!, waiting), userMessage!]
    const data = { parts: said.flatMap((message) => message.data.parts) }
    const message = { id: userMessage!.id, data }
    const content = await toSdkContent(message, { modelId, isSteer, canReadAttachments })
    if (turn.isOver) {
      // The person has stopped it meanwhile.
      if (!this.speaker) await this.program.close()
      return
    }
    // The program was quicker, and the turn comes again after it.
    if (turn !== this.current || turn.isBegun) return
    connection.send(content)
    turn.isBegun = true
    this.speaker = turn
    this.last = turn.content
    noteHeard(said)
  }

  /** All of it is stored. */
  private leave(turn: Turn): void {
    this.flows.markStored(turn.content.assistantMessageId)
    if (!this.program.background) this.flows.finish()
    if (this.current !== turn) return
    this.current = undefined
    this.launchNext()
  }

  launchNext(): void {
    if (this.current || this.isPaused()) return
    const next = this.waiting.shift()
    if (!next) return this.program.rest()
    this.current = next
    const streams = application.get('AiStreamManager')
    const { topicId } = this
    try {
      if (!next.isBegun) Object.assign(next.content, readAgent(this.id, next.content))
      this.reserveAnswer(next.content)
      streams.startRuntimeTurn({ ...prepareModel(this, next), topicId, listeners: this.listenersOf(next) })
    } catch (error) {
      const failure = serializeError(error)
      logger.error('Failed to start agent runtime launch', { sessionId: this.id }, failure)
      this.current = undefined
      this.waiting = []
      next.end()
      streams.terminateHeldTopicStream(topicId, next.content.options.modelId, failure)
      this.program.rest()
    }
  }

  private reserveAnswer(content: TurnContent, runtimeResumeToken?: string): void {
    agentSessionMessageService.saveMessage(
      { sessionId: this.id, message: reservedAnswer(content), runtimeResumeToken },
      { publishDataChange: true },
    )
  }

  /** Nothing more is wanted: neither the running turn nor those behind it, nor what works on unseen. */
  async stop(): Promise<void> {
    this.waiting = []
    this.injected = []
    this.current?.end()
    this.speaker = undefined
    this.flows.finish()
    claudeCodeWarmQueryManager.clear(this.id)
    await this.program.close()
    await application.get('ClaudeCodeProcessManager').endLeftovers(this.id)
  }

  /** Ends what is to follow by itself, while it has no stream yet. */
  abortPending(reason: string): void {
    const [next] = this.waiting
    if (this.current || !next) return
    this.waiting = [next]
    next.abortController.abort(reason)
    this.launchNext()
  }

  // ---- what the program says --------------------------------------------------------------------------------

  private handleEvent(event: ConnectionEvent): void {
    switch (event.type) {
      case 'chunk':
        return this.write(event.chunk)
      case 'response-start':
        return this.continueAfterSteer()
      case 'autonomous-turn':
        return this.speakUnasked()
      case 'turn-complete':
        return this.endTurn(event.error)
      case 'end':
        this.flows.finish()
        return this.endTurn(event.error)
      case 'compaction-end':
        if (event.anchor) {
          this.write({ type: 'data-compaction-anchor', id: crypto.randomUUID(), data: event.anchor })
        }
        return
      case 'resume-token':
        // At once: after a crash the conversation must go on from here.
        return this.speaker && this.reserveAnswer(this.speaker.content, event.resumeToken)
      case 'flow-chunk':
        return this.flows.add(event.rootToolCallId, event.chunk)
      case 'background-work':
        return event.isActive ? undefined : this.flows.finish()
      case 'usage': {
        const { speaker, last } = this
        const capture = this.program.running?.usageCapture
        const content = speaker?.content ?? last
        if (capture?.owner === 'agent-sdk') recordInvocation(event.invocation, capture, content)
      }
    }
  }

  private write(chunk: ChatChunk): void {
    const { speaker } = this
    if (!speaker) return
    this.flows.follow(speaker.content.assistantMessageId, chunk)
    speaker.write(chunk)
  }

  private endTurn(error?: unknown): void {
    const { speaker } = this
    this.speaker = undefined
    // Told, and never answered.
    this.waiting.unshift(...this.injected)
    this.injected = []
    speaker?.end(error === undefined ? {} : { error })
  }

  /** Something in the background has come to an end, and the agent has a word to say about it. */
  private speakUnasked(): void {
    const { last, current } = this
    if (!last) return
    const headless = this.program.background?.isHeadless ?? last.headless
    const content = { ...last, userMessage: undefined, isSteer: false, headless, assistantMessageId: v7() }
    this.letSpeak(new Turn(content))
    if (current && !current.isOver && !current.isBegun) void this.postpone(current)
    else this.launchNext()
  }

  /** Its turn comes before those of which the program knows nothing yet. */
  private letSpeak(turn: Turn): void {
    turn.isBegun = true
    this.speaker = turn
    this.last = turn.content
    const place = this.waiting.findIndex((other) => !other.isBegun)
    this.waiting.splice(place < 0 ? this.waiting.length : place, 0, turn)
  }

  /** The person has just asked something, and the agent speaks of something else first. */
  private async postpone(turn: Turn): Promise<void> {
    this.waiting.splice(1, 0, turn)
    turn.leave()
    await application.get('AiStreamManager').suspendUnadmittedRuntimeTurn(this.topicId)
    this.current = undefined
    this.launchNext()
  }

  // ---- what the person says in the middle of a turn ---------------------------------------------------------

  /** For the agent, by way of a hook; nothing when there is nothing to say. */
  takeSteers(): string | undefined {
    const { speaker } = this
    if (!speaker) return undefined
    const end = this.waiting.findIndex((turn) => !canBeSteered(turn, speaker))
    const steers = this.waiting.splice(0, end < 0 ? this.waiting.length : end)
    if (steers.length === 0) return undefined
    logger.info('Injecting steer into the running turn', { sessionId: this.id, count: steers.length })
    this.injected.push(...steers)
    return steers.map(({ content }) => textOf(content.userMessage!)).join('\n\n')
  }

  /** The agent has read it, and answers it from here on. */
  private continueAfterSteer(): void {
    const [next] = this.injected
    if (!next) return
    noteHeard(this.injected.flatMap(({ content }) => content.userMessage ?? []))
    this.injected = []
    this.speaker?.end()
    this.program.running?.connection.beginMessage()
    this.letSpeak(next)
    this.launchNext()
  }

  // ---- the agent --------------------------------------------------------------------------------------------

  /** Starts the program before anybody asks it something. */
  async prime(options: TurnOptions): Promise<void> {
    await this.program.connect({ options, headless: false })
    this.program.rest()
  }

  /** The agent was changed. What it may do holds at once, the rest from the next turn on. */
  async follow({ agent: { model } }: AgentUpdated): Promise<void> {
    const { program } = this
    const content = (this.speaker ?? this.current)?.content ?? this.last
    if (!program.running || !content) return
    if (!model) return this.stop()
    const { headless } = content
    const channelMode = readChannelMode(this.id, headless, content.options.channelMode)
    const fits = await program.fits({
      options: { ...content.options, modelId: model, channelMode },
      headless,
    })
    if (!fits && !this.isBusy && !program.background) await program.close()
  }

  /** To which message the tokens go that the program uses now. */
  getActiveUsageContext() {
    const content = (this.injected[0] ?? this.speaker)?.content
    if (!content) return {}
    const { assistantMessageId, options } = content
    return { usageContext: { source: sourceOf(content), assistantMessageId }, fastMode: options.fastMode }
  }

  // ---- for permissions and hooks ----------------------------------------------------------------------------

  getInteractionState({ isSubagent = false } = {}): InteractionState {
    const turn = this.speaker ?? this.current
    const { background } = this.program
    const headless = turn?.content.headless ?? true
    const currentTurn = turn ? (headless ? 'headless' : 'interactive') : 'none'
    // Who works in the background is still at work for whoever has sent it.
    if (isSubagent && background?.isHeadless) return { currentTurn, userResponse: 'unavailable' }
    if (turn && !headless)
      return { currentTurn, userResponse: turn.content.userMessage ? 'stream' : 'message' }
    const isPersonWaiting = !turn && background !== undefined && !background.isHeadless
    return { currentTurn, userResponse: isPersonWaiting ? 'message' : 'unavailable' }
  }

  /** False when there is no way to show it. */
  presentToolApproval(request: ToolApprovalRequest): boolean {
    const { approvalId, toolCallId, presentation, explanation: reason } = request
    const { speaker, last } = this
    if (presentation === 'message') return last !== undefined && openApprovalCard(this.id, request, last)
    if (!speaker || speaker.isOver) return false
    speaker.write({ type: 'tool-approval-request', approvalId, toolCallId, ...(reason && { reason }) })
    return true
  }

  /** The tool may work for minutes, and nobody who looks at the session meanwhile should be asked again. */
  closeToolApproval(approvalId: string, { approved, reason }: { approved: boolean; reason?: string }): void {
    this.speaker?.write({
      type: 'tool-approval-response',
      approvalId,
      approved,
      ...(reason !== undefined && { reason }),
    })
  }

  /** False when it is of no answer that is on its way. */
  recordToolExecutionTiming({ toolCallId, toolName, durationMs }: ToolTiming): boolean {
    if (!this.speaker || !Number.isFinite(durationMs) || durationMs < 0) return false
    const completedAt = Date.now()
    const { assistantMessageId } = this.speaker.content
    return application.get('AiStreamManager').addCompletedRuntimeSpan(this.topicId, assistantMessageId, {
      id: `tool:${toolCallId}`,
      kind: 'tool-execution',
      toolCallId,
      toolName,
      startedAt: completedAt - durationMs,
      completedAt,
    })
  }
}

export interface ToolTiming {
  toolCallId: string
  toolName: string
  durationMs: number
}

/** The person may have given the agent another model, or other rights, while the message waited. */
function readAgent(
  sessionId: string,
  content: TurnContent,
): Pick<TurnContent, 'messageSnapshot' | 'options'> {
  const { messageSnapshot, options, headless } = content
  const agent = agentService.getAgent(messageSnapshot.id ?? '')
  if (!agent?.model) throw new Error(`Agent ${messageSnapshot.id} has no model configured`)
  const channelMode = readChannelMode(sessionId, headless, options.channelMode)
  return {
    messageSnapshot: describeAgent(agent),
    options: { ...options, modelId: agent.model, channelMode },
  }
}

/** Texts alone can be slipped in, and only where they are to be answered in the same way. */
function canBeSteered({ isBegun, content }: Turn, speaker: Turn): boolean {
  const { userMessage, options, headless } = content
  return (
    !isBegun &&
    userMessage !== undefined &&
    textOf(userMessage).trim() !== '' &&
    userMessage.data.parts.every(({ type }) => type === 'text' || type === 'data-knowledge-scope') &&
    headless === speaker.content.headless &&
    isSameTurnOptions(options, speaker.content.options)
  )
}
