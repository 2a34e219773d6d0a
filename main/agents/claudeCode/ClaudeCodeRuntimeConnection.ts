import type { PermissionMode, Query, SDKMessage, SDKUserMessage } from '@anthropic-ai/claude-agent-sdk'
import type { ChildProcess } from 'node:child_process'

import { serializeError } from '@shared/ai/serializedError'
import { type FailureKind, KnownError } from '@shared/errors/failureKinds'
import { endsWithin } from '@shared/utils/endsWithin'

import { application } from '../../core/application'
import { t } from '../../core/i18n'
import { loggerService } from '../../core/logger'
import type { QueryRequest } from '../settings/queryRequest'
import { toStartOptions, type WarmProgram } from './ClaudeCodeWarmQueryManager'
import { ClaudeCodeStreamAdapter } from './ClaudeCodeStreamAdapter'
import { type ConnectionConfig, getChangedRebuildFacts, hasSameToolPolicy } from './connectionConfig'
import type { ConnectionEvent } from './ConnectionEvent'
import { InvocationUsage } from './InvocationUsage'
import { isClaudeCodeTruncationError } from './sdkMessages'
import { SdkInputQueue } from './SdkInputQueue'

const logger = loggerService.withContext('ClaudeCodeRuntimeConnection')

type Content = SDKUserMessage['message']['content']

interface ConnectionOptions {
  sessionId: string
  request: QueryRequest
  /** The conversation to go on with. */
  resumeToken?: string
  /** By these the program tells what it does, for developers. */
  traceEnv?: Record<string, string>
  /** It runs already, and was started with this very request. */
  warm?: WarmProgram
  onEvent(event: ConnectionEvent): void
}

/** "rebuild": only a new program can do what is wanted now. */
type ReconcileVerdict = 'current' | 'patched' | 'rebuild'

/** One running program of an agent, which holds one conversation. It lives from turn to turn. */
export class ClaudeCodeRuntimeConnection {
  private readonly adapter: ClaudeCodeStreamAdapter
  private readonly usage: InvocationUsage | undefined
  private readonly abortController = new AbortController()
  private config: ConnectionConfig
  /** What the agent may do now. */
  permissionMode: string
  private input = new SdkInputQueue()
  private query: Query | undefined
  private reading: Promise<void> = Promise.resolve()
  private resumeToken: string | undefined
  private lastContent: Content | undefined
  /** The last words of the program about itself. */
  private complaints = ''
  /** Why nothing more is expected of the program. */
  private despair: Error | undefined
  private isClosed = false
  /** Why it says nothing any more. */
  private end: Error | undefined

  constructor(private readonly options: ConnectionOptions) {
    const { request, resumeToken } = options
    this.resumeToken = resumeToken
    this.config = request.connectionConfig
    this.permissionMode = request.permissionMode
    this.adapter = new ClaudeCodeStreamAdapter((event) => this.tell(event), request.toolMetadata)
    if (request.usageCapture.owner === 'agent-sdk') {
      this.usage = new InvocationUsage(request.options.model ?? '', (invocation) =>
        this.tell({ type: 'usage', invocation }),
      )
    }
  }

  async start(): Promise<this> {
    // It is large, and most people's day begins without an agent.
    const { query } = await import('@anthropic-ai/claude-agent-sdk')
    const { request, traceEnv } = this.options
    let { warm } = this.options
    const run = () => {
      if (warm) {
        const { child, query: warmQuery } = warm
        // It serves once.
        warm = undefined
        this.hearComplaints(child)
        return warmQuery.query(this.input)
      }
      const options = toStartOptions({ request, resumeToken: this.resumeToken })
      return query({
        prompt: this.input,
        options: {
          ...options,
          permissionMode: this.permissionMode as PermissionMode,
          env: { ...options.env, ...traceEnv },
          abortController: this.abortController,
          spawnClaudeCodeProcess: (program) =>
            this.listen(application.get('ClaudeCodeProcessManager').spawn(program, this.options.sessionId)),
        },
      })
    }
    this.reading = this.read(run)
    return this
  }

  // ---- turns --------------------------------------------------------------------------------------------

  send(content: Content): void {
    // It may have ended while the message was prepared.
    if (this.end) throw this.end
    this.adapter.beginTurn()
    this.push(content)
  }

  private push(content: Content): void {
    this.lastContent = content
    this.input.push({
      type: 'user',
      message: { role: 'user', content },
      parent_tool_use_id: null,
      session_id: this.resumeToken ?? '',
    })
  }

  /** What the agent says from now on belongs to another message. */
  beginMessage = (): void => this.adapter.beginTurn()

  markDenied = (toolCallId: string): void => this.adapter.markDenied(toolCallId)

  // ---- the program --------------------------------------------------------------------------------------

  /** That of the running turn. */
  get turnMode(): string | undefined {
    return this.adapter.isTurnActive ? this.permissionMode : undefined
  }

  /** Whether the program can go on under these settings. */
  async reconcile(fresh: ConnectionConfig, permissionMode: string): Promise<ReconcileVerdict> {
    const { sessionId } = this.options
    if (!this.query) return 'rebuild'
    const isPatched = !hasSameToolPolicy(this.config, fresh) || permissionMode !== this.permissionMode
    if (permissionMode !== this.permissionMode) {
      await this.query.setPermissionMode(permissionMode as PermissionMode)
      this.permissionMode = permissionMode
    }
    this.config = { facts: this.config.facts, live: fresh.live }
    const changed = getChangedRebuildFacts(this.config, fresh)
    if (changed.length === 0) return isPatched ? 'patched' : 'current'
    logger.info('Connection configuration requires rebuild', { sessionId, changed })
    return 'rebuild'
  }

  getSupportedCommands = async () => this.query?.supportedCommands()

  getContextUsage = async () => this.query?.getContextUsage({ detail: 'summary' })

  stopTask = async (taskId: string): Promise<void> => this.query?.stopTask(taskId)

  /** Ends the program with whatever it is doing; resolves when all of it is gone. */
  async close(): Promise<void> {
    if (!this.isClosed) {
      this.usage?.commitAll()
      this.isClosed = true
      this.input.close()
      // The program ends what its tools have started, as long as it is asked to.
      if (this.adapter.isTurnActive && this.query) {
        const interrupted = this.query.interrupt().catch(() => {}) // It is ended all the same.
        await endsWithin(interrupted, MOST_PATIENCE_MS)
      }
      this.query?.close()
    }
    await this.reading
  }

  private hearComplaints(child: ChildProcess): void {
    child.stderr?.setEncoding('utf8').on('data', (text: string) => {
      this.complaints = (this.complaints + text).slice(-MOST_COMPLAINTS)
    })
  }

  private listen(child: ChildProcess): never {
    this.hearComplaints(child)
    // Some other program may have taken its place, or a script that says something first.
    const timer = setTimeout(() => this.giveUp('The program of the agent does not answer'), MOST_START_MS)
    child.once('exit', () => clearTimeout(timer))
    child.stdout?.once('data', (bytes: Buffer) => {
      clearTimeout(timer)
      const words = bytes.toString('utf8', 0, MOST_COMPLAINTS)
      if (!words.startsWith('{'))
        this.giveUp(`The program of the agent says something that it should not: ${words}`)
    })
    return child as never
  }

  private giveUp(reason: string, kind: FailureKind = 'other'): void {
    this.despair ??= new KnownError(kind, reason)
    this.query?.close()
  }

  // ---- what it says -------------------------------------------------------------------------------------

  private async read(run: () => Query): Promise<void> {
    let failure: unknown
    try {
      this.query = run()
      if (await this.follow(this.query)) {
        this.beginAnew()
        this.query = run()
        await this.follow(this.query)
      }
    } catch (error) {
      failure = error
    }
    this.usage?.commitAll()
    if (isClaudeCodeTruncationError(failure) && this.adapter.breakOff()) failure = undefined
    this.query = undefined
    this.options.request.close()
    const error = this.isClosed ? undefined : this.explain(this.despair ?? failure)
    if (error) {
      logger.error(
        'Claude Code query loop failed',
        { sessionId: this.options.sessionId },
        serializeError(error),
      )
    }
    this.end = error ?? new Error('The program of the agent has ended')
    this.options.onEvent({ type: 'end', error: this.end })
  }

  /** True when the conversation that it was to go on with is gone. */
  private async follow(query: Query): Promise<boolean> {
    for await (const message of query) {
      if (this.resumeToken && isLostConversation(message)) {
        query.close()
        return true
      }
      if ('session_id' in message && message.session_id) this.followConversation(message.session_id)
      if (message.type === 'system' && message.subtype === 'status') this.followMode(message.permissionMode)
      this.usage?.take(message, this.adapter.isTurnActive)
      if (message.type === 'result') this.usage?.commitAll()
      // It would ask again for minutes, without a word why.
      if (isRefusedKey(message)) this.giveUp('The service has refused the API key', 'auth')
      this.adapter.handleMessage(message)
    }
    return false
  }

  /** The person's message is said again. */
  private beginAnew(): void {
    const { sessionId } = this.options
    logger.warn('Persisted resume token no longer resolves to a CLI conversation; retrying without it', {
      sessionId,
      resumeToken: this.resumeToken,
    })
    this.resumeToken = undefined
    this.adapter.showReset()
    this.input.close()
    this.input = new SdkInputQueue()
    if (this.lastContent !== undefined) this.push(this.lastContent)
  }

  private followConversation(resumeToken: string): void {
    // The program keeps no conversation in which nothing was said: nobody could go on with it.
    if (resumeToken === this.resumeToken || this.lastContent === undefined) return
    this.resumeToken = resumeToken
    this.tell({ type: 'resume-token', resumeToken })
  }

  private followMode(permissionMode: string | undefined): void {
    if (!permissionMode || permissionMode === this.permissionMode) return
    this.permissionMode = permissionMode
    // Between turns we have changed it.
    if (this.adapter.isTurnActive) this.tell({ type: 'permission-mode', permissionMode })
  }

  private explain(failure: unknown): Error | undefined {
    if (failure === undefined) return undefined
    const error = describeFailure(failure)
    if (REFUSED_AS_ROOT.test(this.complaints)) return new Error(t('agent.session.full_access_as_root'))
    const complaints = this.complaints.replace(UNIMPORTANT_COMPLAINT, '').trim()
    return complaints ? new Error(`${error.message}\n\n${complaints}`, { cause: error }) : error
  }

  private tell(event: ConnectionEvent): void {
    if (!this.isClosed) this.options.onEvent(event)
  }
}

function describeFailure(failure: unknown): Error {
  if (!(failure instanceof Error)) return new Error('The program has failed', { cause: failure })
  const [, reason] = /^Claude Code process (?:exited with|terminated by) (.+)$/.exec(failure.message) ?? []
  return reason ? new Error(t('agent.session.program_ended', { reason })) : failure
}

/** It knows the models of its maker alone, and says so whenever it runs on another one. */
const UNIMPORTANT_COMPLAINT = /^\[claude-code:unrecognized_model\].*$/gm
const REFUSED_AS_ROOT = /--dangerously-skip-permissions cannot be used with root/
const MOST_COMPLAINTS = 2_000
/** A busy computer may need some seconds. */
const MOST_START_MS = 30_000
const MOST_PATIENCE_MS = 2_000

const isRefusedKey = (message: SDKMessage): boolean =>
  message.type === 'system' && message.subtype === 'api_retry' && message.error_status === 401

const isLostConversation = (message: SDKMessage): boolean =>
  message.type === 'result' &&
  message.is_error &&
  /No conversation found/i.test(message.subtype === 'success' ? message.result : message.errors.join('\n'))
