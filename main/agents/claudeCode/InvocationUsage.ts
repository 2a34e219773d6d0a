import type {
  SDKAssistantMessage,
  SDKMessage,
  SDKPartialAssistantMessage,
} from '@anthropic-ai/claude-agent-sdk'

import { presentOrNone } from '@shared/utils/withoutAbsent'

import { loggerService } from '../../core/logger'

const logger = loggerService.withContext('InvocationUsage')

/** The tokens of one request to a model, as far as its service has told them. */
interface Buckets {
  noCacheTokens?: number
  outputTokens?: number
  cacheReadTokens?: number
  cacheWriteTokens?: number
}

export interface CommittedInvocation {
  requestId: string
  /** As the program names it. */
  model: string
  /** Whether it is part of the answer that was on its way when it began. */
  messageAssociation: 'current-turn' | 'stateless'
  usage?: Required<Buckets> & { inputTokens: number; totalTokens: number }
  metrics?: { timeFirstTokenMs?: number; timeCompletionMs?: number; timeThinkingMs?: number }
}

interface Pending extends CommittedInvocation {
  lane: string
  buckets: Buckets
  hasUsage: boolean
  isStopped: boolean
  startedAt?: number
  firstTokenMs?: number
  thinkingSince?: number
}

/**
 * Counts the requests of a program that asks its service itself, so that nothing of them passes through our own calls.
 * Each is told once, when it is over. The agent and its subagents ask side by side, each one thing at a time.
 */
export class InvocationUsage {
  private readonly pending = new Map<string, Pending>()
  /** The last request of each voice. */
  private readonly lanes = new Map<string, string>()
  private readonly committed = new Set<string>()

  constructor(
    private readonly usualModel: string,
    private readonly commit: (invocation: CommittedInvocation) => void,
  ) {}

  take(message: SDKMessage, isTurnActive: boolean): void {
    const messageAssociation = isTurnActive ? 'current-turn' : 'stateless'
    if (message.type === 'stream_event') this.takeEvent(message, messageAssociation)
    else if (message.type === 'assistant') this.takeWhole(message, messageAssociation)
  }

  commitAll(): void {
    for (const requestId of this.pending.keys()) this.commitOne(requestId)
  }

  private takeEvent(
    { event, parent_tool_use_id: parent, ttft_ms: firstTokenMs }: SDKPartialAssistantMessage,
    association: CommittedInvocation['messageAssociation'],
  ): void {
    const lane = parent ?? ''
    if (event.type === 'message_start') {
      const { id, model, usage } = event.message
      const request = this.open(lane, id, model, association)
      if (!request) return
      addUsage(request, usage)
      request.startedAt = performance.now()
      if (isCount(firstTokenMs)) request.firstTokenMs = firstTokenMs
      return
    }
    const request = this.pending.get(this.lanes.get(lane) ?? '')
    if (!request) return
    if (event.type === 'content_block_start' || event.type === 'content_block_delta')
      return timeThoughts(request, event)
    if (event.type === 'message_delta') {
      const isComplete = addUsage(request, event.usage)
      if (event.delta.stop_reason === null) return
      stop(request)
      if (isComplete) this.commitOne(request.requestId)
    } else if (event.type === 'message_stop') {
      stop(request)
      if (request.hasUsage) this.commitOne(request.requestId)
    }
  }

  private takeWhole(
    { message, parent_tool_use_id: parent, aborted, error }: SDKAssistantMessage,
    association: CommittedInvocation['messageAssociation'],
  ): void {
    if (this.committed.has(message.id)) return
    const request = this.open(parent ?? '', message.id, message.model, association)
    if (!request || message.stop_reason === null || aborted || error) return
    addUsage(request, message.usage)
    if (request.isStopped) this.commitOne(request.requestId)
  }

  private open(
    lane: string,
    requestId: string,
    model: string,
    messageAssociation: CommittedInvocation['messageAssociation'],
  ): Pending | undefined {
    if (this.committed.has(requestId)) {
      logger.warn('Claude SDK emitted an invocation after it was already committed', { requestId, model })
      return undefined
    }
    const former = this.lanes.get(lane)
    if (former !== undefined && former !== requestId) this.commitOne(former)
    this.lanes.set(lane, requestId)
    const request = this.pending.get(requestId) ?? {
      lane,
      requestId,
      model: model || this.usualModel,
      messageAssociation,
      buckets: {},
      hasUsage: false,
      isStopped: false,
    }
    this.pending.set(requestId, request)
    return request
  }

  private commitOne(requestId: string): void {
    const request = this.pending.get(requestId)
    if (!request) return
    this.pending.delete(requestId)
    this.committed.add(requestId)
    if (this.lanes.get(request.lane) === requestId) this.lanes.delete(request.lane)
    const { model, messageAssociation, buckets, metrics } = request
    const usage = sumUp(buckets)
    this.commit({
      requestId,
      model,
      messageAssociation,
      ...(usage && { usage }),
      ...(metrics && { metrics }),
    })
  }
}

// ---- tokens -----------------------------------------------------------------------------------------------

const FIELDS = {
  noCacheTokens: 'input_tokens',
  outputTokens: 'output_tokens',
  cacheReadTokens: 'cache_read_input_tokens',
  cacheWriteTokens: 'cache_creation_input_tokens',
} as const

type ClaudeUsage = { [Field in (typeof FIELDS)[keyof typeof FIELDS]]?: number | null }

/** Later reports are the better ones. False when this one tells nothing, or nonsense. */
function addUsage(request: Pending, usage: ClaudeUsage | null | undefined): boolean {
  const reported = Object.entries(FIELDS).flatMap(([name, field]) => {
    const value = usage?.[field]
    return value === null || value === undefined ? [] : [[name, value] as const]
  })
  if (reported.length === 0 || !reported.every(([, value]) => isCount(value))) return false
  request.buckets = { ...request.buckets, ...Object.fromEntries(reported) }
  request.hasUsage = true
  return true
}

function sumUp(buckets: Buckets): CommittedInvocation['usage'] {
  if (Object.keys(buckets).length === 0) return undefined
  const { noCacheTokens = 0, outputTokens = 0, cacheReadTokens = 0, cacheWriteTokens = 0 } = buckets
  const inputTokens = noCacheTokens + cacheReadTokens + cacheWriteTokens
  const totalTokens = inputTokens + outputTokens
  return { inputTokens, outputTokens, totalTokens, noCacheTokens, cacheReadTokens, cacheWriteTokens }
}

const isCount = (value: unknown): value is number => Number.isFinite(value) && (value as number) >= 0

// ---- times ------------------------------------------------------------------------------------------------

type Output = Extract<
  SDKPartialAssistantMessage['event'],
  { type: 'content_block_start' | 'content_block_delta' }
>

/** The model thinks from its first thought to its first word or call. */
function timeThoughts(request: Pending, event: Output): void {
  const { type } = event.type === 'content_block_start' ? event.content_block : event.delta
  if (type === 'thinking' || type === 'thinking_delta') request.thinkingSince ??= performance.now()
  else if (/^(?:text_delta|input_json_delta|(?:server_|mcp_)?tool_use)$/.test(type)) endThoughts(request)
}

function endThoughts(request: Pending): void {
  const { thinkingSince, metrics } = request
  if (thinkingSince === undefined || metrics?.timeThinkingMs !== undefined) return
  request.metrics = { ...metrics, timeThinkingMs: Math.round(performance.now() - thinkingSince) }
}

function stop(request: Pending): void {
  if (request.isStopped) return
  request.isStopped = true
  endThoughts(request)
  const { startedAt, firstTokenMs } = request
  if (startedAt === undefined) return
  const completed = firstTokenMs === undefined ? undefined : firstTokenMs + performance.now() - startedAt
  request.metrics = presentOrNone({
    ...request.metrics,
    timeFirstTokenMs: firstTokenMs,
    timeCompletionMs: completed && Math.round(completed),
  })
}
