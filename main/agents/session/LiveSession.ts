import type { ChatChunk } from '@shared/ai/chat'
import { serializeError } from '@shared/ai/serializedError'
import { buildAgentSessionTopicId } from '@shared/data/agent'
import { isDeepStrictEqual } from 'node:util'

import { topicNamingService } from '../../ai/stream/naming/TopicNamingService'
import { PersistenceListener } from '../../ai/stream/PersistenceListener'
import { nullStreamListener, type StreamListener } from '../../ai/stream/StreamListener'
import { application } from '../../core/application'
import { loggerService } from '../../core/logger'
import { agentSessionMessageService } from '../../data/agent/AgentSessionMessageService'
import { ClaudeCodeRuntimeConnection } from '../claudeCode/ClaudeCodeRuntimeConnection'
import type { ConnectionEvent } from '../claudeCode/ConnectionEvent'
import { toSdkContent } from '../claudeCode/userMessage'
import { buildClaudeCodeQueryRequestForAgentSession } from '../settings/queryRequest'
import type { InteractionState, ToolApprovalRequest } from '../settings/SessionContext'
import { AgentSessionMessageBackend } from './AgentSessionMessageBackend'
import { type NewTurn, Turn, type TurnOptions } from './Turn'

const logger = loggerService.withContext('AgentSessionRuntimeService')

/** A session at work, or one that was a moment ago: its program, and the turn that it answers. */
export class LiveSession {
  readonly topicId: string
  private turn: Turn | undefined
  private connection: { program: ClaudeCodeRuntimeConnection; options: TurnOptions } | undefined
  private resumeToken: string | undefined

  constructor(
    readonly id: string,
    readonly agentId: string,
  ) {
    this.topicId = buildAgentSessionTopicId(id)
    this.resumeToken = agentSessionMessageService.getLastRuntimeResumeToken(id) ?? undefined
  }

  get isBusy(): boolean {
    return this.turn !== undefined
  }

  get currentTurn(): Turn | undefined {
    return this.turn
  }

  // ---- turns --------------------------------------------------------------------------------------------

  begin(content: NewTurn): { turn: Turn; listeners: StreamListener[] } {
    const turn = new Turn(content)
    this.turn = turn
    return { turn, listeners: [this.storeAnswer(turn), this.followEnd(turn)] }
  }

  openTurnStream(turnId: string, signal?: AbortSignal): ReadableStream<ChatChunk> {
    const { turn } = this
    if (turn?.id !== turnId) throw new Error(`No active agent runtime turn ${turnId} for session ${this.id}`)
    signal?.addEventListener('abort', () => void this.close(), { once: true })
    return new ReadableStream({
      start: (reader) => {
        turn.open(reader)
        this.ask(turn).catch((error: unknown) => turn.end({ error }))
      },
      cancel: () => turn.end(),
    })
  }

  private async ask(turn: Turn): Promise<void> {
    const { options, userMessage } = turn.content
    const program = await this.connect(options)
    if (turn.isOver || !userMessage) return
    program.send({ role: 'user', content: toSdkContent(userMessage) })
  }

  private storeAnswer({ content: { assistantMessageId, options, userMessage } }: Turn): StreamListener {
    const { id: sessionId, agentId, topicId } = this
    const { modelId } = options
    return new PersistenceListener({
      topicId,
      modelId,
      backend: new AgentSessionMessageBackend({
        sessionId,
        assistantMessageId,
        modelId,
        readResumeToken: () => this.resumeToken,
        afterPersist: (finalMessage) => {
          const userText = userMessage?.searchableText ?? ''
          void topicNamingService.maybeRenameAgentSession({ agentId, sessionId, userText, finalMessage })
        },
      }),
      onPersistFailed: (error) =>
        application.get('AiStreamManager').broadcastTopicError(topicId, modelId, error),
    })
  }

  private followEnd(turn: Turn): StreamListener {
    const leave = () => {
      if (this.turn === turn) this.turn = undefined
    }
    return {
      ...nullStreamListener,
      id: `agent-runtime:${this.id}`,
      onDone: leave,
      onPaused: leave,
      onError: leave,
    }
  }

  // ---- for permissions and hooks ------------------------------------------------------------------------

  getInteractionState(): InteractionState {
    const { turn } = this
    if (!turn) return { currentTurn: 'none', userResponse: 'message' }
    return turn.content.headless
      ? { currentTurn: 'headless', userResponse: 'unavailable' }
      : { currentTurn: 'interactive', userResponse: 'stream' }
  }

  /** False when there is nobody to see it. */
  presentToolApproval({ approvalId, toolCallId }: ToolApprovalRequest): boolean {
    const { turn } = this
    if (!turn || turn.isOver) return false
    turn.write({ type: 'tool-approval-request', approvalId, toolCallId })
    return true
  }

  // ---- the program --------------------------------------------------------------------------------------

  private async connect(options: TurnOptions): Promise<ClaudeCodeRuntimeConnection> {
    if (this.connection && !isDeepStrictEqual(this.connection.options, options)) await this.close()
    if (this.connection) return this.connection.program
    const program = new ClaudeCodeRuntimeConnection({
      sessionId: this.id,
      request: await buildClaudeCodeQueryRequestForAgentSession(this.id, options),
      resumeToken: this.resumeToken,
      onEvent: (event) => this.handleEvent(program, event),
    })
    this.connection = { program, options }
    return program.start()
  }

  private handleEvent(program: ClaudeCodeRuntimeConnection, event: ConnectionEvent): void {
    if (this.connection?.program !== program) return
    switch (event.type) {
      case 'chunk':
        return this.turn?.write(event.chunk)
      case 'turn-complete':
        return this.turn?.end(event.error && { error: event.error })
      case 'resume-token':
        return this.keepResumeToken(event.resumeToken)
      case 'end':
        this.connection = undefined
        return this.turn?.end({ error: event.error ?? new Error('The program of the agent has ended') })
    }
  }

  /** At once: after a crash the conversation must go on from here. */
  private keepResumeToken(runtimeResumeToken: string): void {
    this.resumeToken = runtimeResumeToken
    const { turn, id: sessionId } = this
    if (!turn) return
    const { assistantMessageId: id, options, messageSnapshot } = turn.content
    agentSessionMessageService.saveMessage({
      sessionId,
      runtimeResumeToken,
      message: {
        id,
        role: 'assistant',
        status: 'pending',
        data: { parts: [] },
        modelId: options.modelId,
        messageSnapshot,
      },
    })
  }

  async close(): Promise<void> {
    const { connection } = this
    this.connection = undefined
    await connection?.program.close().catch((error: unknown) => {
      logger.warn('Agent runtime connection close failed', { sessionId: this.id }, serializeError(error))
    })
  }
}
