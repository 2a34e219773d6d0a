import type { Query, SDKUserMessage } from '@anthropic-ai/claude-agent-sdk'

import { serializeError } from '@shared/ai/serializedError'

import { application } from '../../core/application'
import { loggerService } from '../../core/logger'
import type { QueryRequest } from '../settings/queryRequest'
import { ClaudeCodeStreamAdapter } from './ClaudeCodeStreamAdapter'
import type { ConnectionEvent } from './ConnectionEvent'
import { SdkInputQueue } from './SdkInputQueue'

const logger = loggerService.withContext('ClaudeCodeRuntimeConnection')

interface ConnectionInput {
  sessionId: string
  request: QueryRequest
  resumeToken?: string
  onEvent(event: ConnectionEvent): void
}

/** One running program of an agent, which holds one conversation. */
export class ClaudeCodeRuntimeConnection {
  private readonly input = new SdkInputQueue()
  private readonly adapter: ClaudeCodeStreamAdapter
  private readonly abortController = new AbortController()
  private query: Query | undefined
  private resumeToken: string | undefined
  private reading: Promise<void> | undefined
  private isClosed = false

  constructor(private readonly options: ConnectionInput) {
    this.resumeToken = options.resumeToken
    this.adapter = new ClaudeCodeStreamAdapter((event) => this.tell(event))
  }

  async start(): Promise<this> {
    const { query } = await import('@anthropic-ai/claude-agent-sdk')
    const { request } = this.options
    this.query = query({
      prompt: this.input,
      options: {
        ...request.options,
        abortController: this.abortController,
        spawnClaudeCodeProcess: (options) =>
          application.get('ClaudeCodeProcessManager').spawn(options) as never,
        ...(this.resumeToken && { resume: this.resumeToken }),
      },
    })
    this.reading = this.read(this.query)
    return this
  }

  /** Begins a turn. */
  send(message: SDKUserMessage['message']): void {
    this.adapter.beginTurn()
    this.input.push({ type: 'user', message, parent_tool_use_id: null, session_id: this.resumeToken ?? '' })
  }

  /** Ends the program, with whatever it is doing. */
  async close(): Promise<void> {
    if (this.isClosed) return this.reading
    this.isClosed = true
    this.input.close()
    // Else what a tool has started would live on.
    if (this.adapter.isTurnActive) await this.query?.interrupt().catch(() => {})
    this.query?.close()
    await this.reading
  }

  private async read(query: Query): Promise<void> {
    const { sessionId, request } = this.options
    let failure: unknown
    try {
      for await (const message of query) {
        if ('session_id' in message && message.session_id) this.followConversation(message.session_id)
        this.adapter.handleMessage(message)
      }
    } catch (error) {
      if (!this.isClosed) logger.error('Claude Code query loop failed', { sessionId }, serializeError(error))
      failure = error
    }
    request.close()
    const error = this.isClosed || failure === undefined ? undefined : serializeError(failure)
    this.options.onEvent({ type: 'end', ...(error && { error }) })
  }

  private followConversation(resumeToken: string): void {
    if (resumeToken === this.resumeToken) return
    this.resumeToken = resumeToken
    this.tell({ type: 'resume-token', resumeToken })
  }

  private tell(event: ConnectionEvent): void {
    if (!this.isClosed) this.options.onEvent(event)
  }
}
