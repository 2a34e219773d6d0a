import type { SDKMessage, SDKResultMessage } from '@anthropic-ai/claude-agent-sdk'

import type { ChatChunk } from '@shared/ai/chat'
import { parseFunctionCallToolName } from '@shared/ai/toolNames'
import type { MessageStats } from '@shared/data/message'
import { withoutAbsent } from '@shared/utils/withoutAbsent'

import { loggerService } from '../../core/logger'
import { AnswerWriter, type ToolDescription } from './AnswerWriter'
import type { ConnectionEvent } from './ConnectionEvent'
import {
  type ClaudeUsage,
  findCut,
  findFailure,
  mapClaudeCodeFinishReason,
  summarizeSdkMessage,
  toStats,
} from './sdkMessages'
import { toTaskEventPartData } from './taskEvents'

const logger = loggerService.withContext('ClaudeCodeStreamAdapter')

type SystemMessage = Extract<SDKMessage, { type: 'system' }>
type Content = Extract<SDKMessage, { type: 'stream_event' | 'assistant' | 'user' }>

/** What is known of the tools of MCP servers, by the names under which the program calls them. */
export type ToolMetadata = ReadonlyMap<string, ToolDescription>

/**
 * Understands the messages of the agent's program: what they add to the answer, and what they tell of the program.
 *
 * What a subagent says belongs to the call that started it. As long as the message with that call is being written, it
 * goes there; afterwards it comes as "flow-chunk".
 */
export class ClaudeCodeStreamAdapter {
  /** The agent's own voice in the running turn. */
  private voice: AnswerWriter | undefined
  /** The voices of subagents, by the calls that started them. */
  private readonly flows = new Map<string, AnswerWriter>()
  private stats: MessageStats = {}
  private usage: ClaudeUsage = {}
  private isWorkEnding = false

  constructor(
    private readonly tell: (event: ConnectionEvent) => void,
    private readonly tools: ToolMetadata = new Map(),
  ) {}

  get isTurnActive(): boolean {
    return this.voice !== undefined
  }

  /** From now on everything belongs to another message. */
  beginTurn(): void {
    this.voice = new AnswerWriter((chunk) => this.tell({ type: 'chunk', chunk }), this.describeTool)
    this.stats = {}
  }

  /** The person has said no. */
  markDenied(toolCallId: string): void {
    for (const voice of [this.voice, ...this.flows.values()]) voice?.markDenied(toolCallId)
  }

  /** The reader sees that the agent has forgotten what was before. */
  showReset(): void {
    this.tell({
      type: 'chunk',
      chunk: { type: 'data-conversation-reset', id: crypto.randomUUID(), data: {} },
    })
  }

  handleMessage(message: SDKMessage): void {
    // The pieces are many, and all that they bring comes again as a whole.
    if (message.type !== 'stream_event') logger.silly('SDK message', summarizeSdkMessage(message))
    switch (message.type) {
      case 'stream_event':
      case 'assistant':
      case 'user':
        return this.takeContent(message)
      case 'result':
        return this.takeResult(message)
      case 'system':
        return this.takeSystemMessage(message)
      case 'conversation_reset':
        return this.showReset()
      case 'tool_progress': {
        const { subagent_retry: retry, subagent_type: subagentType } = message
        if (!retry || !this.voice) return
        const { error_category: errorCategory, error_status: errorStatus, ...times } = retry
        return this.tellRetry(times, errorCategory, errorStatus, subagentType)
      }
    }
  }

  // ---- what is said -------------------------------------------------------------------------------------

  private takeContent(message: Content): void {
    const { parent_tool_use_id: parentId } = message
    if (parentId) return speak(this.findFlow(parentId), message)
    if (message.type === 'stream_event' && message.event.type === 'message_start') {
      if (this.voice) this.tell({ type: 'response-start' })
    }
    if (!this.voice) {
      this.tell({ type: 'autonomous-turn' })
      this.beginTurn()
    }
    speak(this.voice!, message)
    if (message.type === 'stream_event') this.countTokens(message.event)
  }

  /** The beginning tells what went in, the end what came out; some services tell both at the end. */
  private countTokens(event: Extract<Content, { type: 'stream_event' }>['event']): void {
    if (event.type === 'message_start') this.usage = event.message.usage
    if (event.type !== 'message_delta') return
    const told = Object.entries(event.usage).filter(([, count]) => count !== null && count !== undefined)
    this.stats = { ...this.stats, ...toStats({ ...this.usage, ...Object.fromEntries(told) }) }
    this.tell({ type: 'chunk', chunk: { type: 'message-metadata', messageMetadata: { stats: this.stats } } })
  }

  /** A subagent of a subagent speaks in the conversation of the first. */
  private findFlow(parentId: string): AnswerWriter {
    const known =
      this.flows.get(parentId) ?? [...this.flows.values()].find((flow) => flow.knowsCall(parentId))
    if (known) return known
    const write = (chunk: ChatChunk) =>
      this.tell(
        this.voice?.knowsCall(parentId)
          ? { type: 'chunk', chunk }
          : { type: 'flow-chunk', rootToolCallId: parentId, chunk },
      )
    const flow = new AnswerWriter(write, this.describeTool, parentId)
    this.flows.set(parentId, flow)
    return flow
  }

  private takeResult(result: SDKResultMessage): void {
    // The program has noted what became of work in the background, and answers only now.
    if (result.num_turns === 0 && result.origin?.kind === 'task-notification') return
    const { voice } = this
    if (!voice) return logger.warn('Received a result message with no active turn; dropping turn-complete')
    const { subtype, stop_reason: stopReason } = result
    logger.info('Stream completed', { sessionId: result.session_id, durationMs: result.duration_ms })
    const cut = findCut(result)
    const error = cut ? undefined : findFailure(result)
    if (result.subtype === 'success' && !error && result.structured_output !== undefined) {
      voice.writeText(JSON.stringify(result.structured_output))
    }
    voice.finish()
    if (cut) this.tell({ type: 'chunk', chunk: { type: 'data-cut', data: { reason: cut } } })
    const finishReason = mapClaudeCodeFinishReason(subtype, stopReason)
    this.tell({
      type: 'chunk',
      chunk: { type: 'finish', finishReason, messageMetadata: { stats: this.stats } },
    })
    this.voice = undefined
    this.tell({ type: 'turn-complete', ...(error && { error }) })
  }

  /** The program was cut off: what has come is the answer. False when there is none. */
  breakOff(): boolean {
    const { voice } = this
    if (!voice) return false
    voice.finish()
    this.voice = undefined
    this.tell({ type: 'chunk', chunk: { type: 'data-cut', data: { reason: 'interrupted' } } })
    this.tell({ type: 'chunk', chunk: { type: 'finish', finishReason: 'length' } })
    this.tell({ type: 'turn-complete' })
    return true
  }

  private readonly describeTool = (name: string): ToolDescription => {
    const known = this.tools.get(name)
    if (known) return known
    const parsed = parseFunctionCallToolName(name)
    if (!parsed) return { type: 'provider' }
    const { serverPart, toolPart } = parsed
    return { type: 'mcp', name: toolPart, serverId: serverPart, serverName: serverPart }
  }

  // ---- what is told of the program ----------------------------------------------------------------------

  private takeSystemMessage(message: SystemMessage): void {
    switch (message.subtype) {
      case 'init': {
        const missing = message.mcp_servers.filter(({ status }) => /^(?:failed|needs-auth)$/i.test(status))
        const list = missing.map(({ name, status }) => `${name || '<unknown>'}:${status}`).join(', ')
        if (list) logger.warn(`MCP servers not connected: ${list}`)
        return
      }
      case 'task_started':
      case 'task_progress':
      case 'task_updated':
      case 'task_notification': {
        const data = toTaskEventPartData(message)
        this.tell({ type: 'task-event', data })
        const id = `task-${data.taskId}-${data.event}-${message.uuid}`
        if (this.voice) this.tell({ type: 'chunk', chunk: { type: 'data-agent-task-event', id, data } })
        return
      }
      case 'status': {
        const { status, compact_result: result, compact_error: error } = message
        if (status === 'compacting') return this.tell({ type: 'compaction-start' })
        if (result === 'failed' || error) {
          logger.warn('Claude compaction failed', { error })
          return this.tell({ type: 'compaction-end', error: error ?? 'Compaction failed' })
        }
        return result && this.tell({ type: 'compaction-end' })
      }
      case 'compact_boundary': {
        const { trigger, pre_tokens: preTokens, ...rest } = message.compact_metadata
        const anchor = {
          status: 'done' as const,
          phase: 'agent-session' as const,
          trigger,
          completedAt: new Date().toISOString(),
          ...withoutAbsent({ preTokens, postTokens: rest.post_tokens, durationMs: rest.duration_ms }),
        }
        return this.tell({ type: 'compaction-end', anchor })
      }
      case 'thinking_tokens':
        this.stats = {
          ...this.stats,
          outputTokenDetails: { ...this.stats.outputTokenDetails, reasoningTokens: message.estimated_tokens },
        }
        return
      case 'permission_denied':
        return logger.debug('The program has refused a tool', {
          tool: message.tool_name,
          why: message.message,
        })
      case 'background_tasks_changed': {
        const tasks = message.tasks.map(({ task_id: id, task_type: type, description }) => ({
          id,
          type,
          description,
        }))
        this.tell({ type: 'background-tasks', tasks })
        this.isWorkEnding = tasks.length === 0
        return tasks.length > 0 ? this.tell({ type: 'background-work', isActive: true }) : undefined
      }
      case 'session_state_changed':
        if (message.state !== 'idle') return
        if (!this.voice) this.flows.clear()
        if (this.isWorkEnding) this.tell({ type: 'background-work', isActive: false })
        this.isWorkEnding = false
        return
      case 'commands_changed':
        return this.tell({ type: 'commands', commands: message.commands })
      case 'api_retry':
        this.voice?.beginAgain()
        return this.voice && this.tellRetry(message, message.error, message.error_status)
      default:
        return logger.debug(`Received system message subtype: ${message.subtype}`)
    }
  }

  private tellRetry(
    times: { attempt: number; max_retries: number; retry_delay_ms: number },
    errorCategory: string,
    errorStatus: number | null,
    subagentType?: string,
  ): void {
    const { attempt, max_retries: maxRetries, retry_delay_ms: retryDelayMs } = times
    const failure = withoutAbsent({ errorStatus: errorStatus ?? undefined, subagentType })
    this.tell({ type: 'api-retry', retry: { attempt, maxRetries, retryDelayMs, errorCategory, ...failure } })
  }
}

function speak(voice: AnswerWriter, message: Content): void {
  if (message.type === 'stream_event') voice.takeEvent(message.event)
  else if (message.type === 'user') voice.takeResults(message.message.content)
  // The text of a failed request is the error with which the turn ends; one that broke off was streamed as far as it came.
  else if (!message.error && !('aborted' in message)) voice.takeMessage(message)
}
