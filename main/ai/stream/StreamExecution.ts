import type { ChatChunk, ChatMessage } from '@shared/ai/chat'
import { LiveMessage } from '@shared/ai/LiveMessage'
import { type SerializedError, serializeError } from '@shared/ai/serializedError'
import type { RuntimeTiming } from '@shared/data/message'

import { loggerService } from '../../core/logger'
import type { HistoryProgress, TurnHistory } from '../context/storedHistory'
import type { Span } from '../observability/spans'
import { applyTurnOutputAttributes } from '../observability/turnSpans'
import type { ChatRequest, CompactionSink } from '../requests/AiRequest'
import { ChunkLog } from './ChunkLog'
import { MessageRuntimeTimingCollector } from './RuntimeTimingCollector'
import type { ExecutionResult } from './StreamListener'

const logger = loggerService.withContext('AiStreamManager')

/** A model that is to answer, with everything that its call needs. */
export interface PreparedModel {
  /** The unique id; in streams it names the execution. */
  modelId: string
  /** Its `messageId` is the message that the answer fills. */
  request: ChatRequest
  /** Brings the messages of the request. Asked when the answer begins, for it may take long. */
  resolveHistory?(progress: HistoryProgress): Promise<TurnHistory>
  /** The answer that this one goes on with, after a tool was approved. Absent: the last message, if it is an answer. */
  begun?: ChatMessage
  /** The timing of that message so far, when the answer goes on with it. */
  runtimeTimingSeed?: RuntimeTiming
  rootSpan?: Span
  abortController?: AbortController
}

/** How an answer ended. A paused one has an error when nobody wanted its end. */
export type ExecutionOutcome =
  | { status: 'success' }
  | { status: 'paused'; error?: SerializedError }
  | { status: 'error'; error: SerializedError }

/** One model answering one turn. */
export class StreamExecution {
  readonly modelId: string
  readonly anchorMessageId: string | undefined
  readonly abortController: AbortController
  status: 'streaming' | 'done' | 'aborted' | 'error' = 'streaming'
  readonly log = new ChunkLog()
  readonly pendingApprovalToolCallIds = new Set<string>()
  readonly timings: { startedAt: number; completedAt?: number } = { startedAt: performance.now() }
  readonly runtimeTiming: MessageRuntimeTimingCollector
  readonly begun: ChatMessage | undefined
  private readonly answer: LiveMessage
  finalMessage: ChatMessage | undefined
  /** Set when its end is told. */
  result: ExecutionResult | undefined
  /** All listeners have dealt with its end. */
  isStored = false
  /** Settles when its end was told to all listeners; never fails. */
  loopPromise: Promise<void> = Promise.resolve()
  rootSpan: Span | undefined
  private hasGap = false

  constructor(private readonly model: PreparedModel) {
    const { modelId, request, runtimeTimingSeed, rootSpan, abortController } = model
    this.modelId = modelId
    this.anchorMessageId = request.messageId
    this.abortController = abortController ?? new AbortController()
    this.runtimeTiming = new MessageRuntimeTimingCollector(runtimeTimingSeed)
    this.rootSpan = rootSpan
    const last = request.messages?.at(-1)
    this.begun = model.begun ?? (last?.role === 'assistant' ? last : undefined)
    this.answer = new LiveMessage(this.begun?.parts)
  }

  /** What the model is asked. What happens on the way there is part of the answer. */
  async completeRequest(tell: (chunk: ChatChunk) => void): Promise<ChatRequest> {
    const compactionSink: CompactionSink = (id, data) => tell({ type: 'data-compaction-anchor', id, data })
    const { request, resolveHistory } = this.model
    const { signal } = this.abortController
    return {
      ...request,
      ...(await resolveHistory?.({ signal, compactionSink })),
      requestOptions: { ...request.requestOptions, signal },
      runtimeTimingSink: this.runtimeTiming.sink,
      compactionSink,
      missingToolsSink: (serverName) =>
        tell({ type: 'data-missing-tools', id: `missing-tools-${serverName}`, data: { serverName } }),
    }
  }

  /** Absent: the usual one. */
  get idleTimeoutMs(): number | undefined {
    return this.model.request.requestOptions?.timeout
  }

  get isAwaitingApproval(): boolean {
    return this.pendingApprovalToolCallIds.size > 0
  }

  abort(reason: unknown): void {
    if (this.status !== 'streaming') return
    this.status = 'aborted'
    this.abortController.abort(reason)
  }

  /** Answers the number of the piece. */
  add(chunk: ChatChunk): number {
    if (!this.answer.add(chunk) && !this.hasGap) {
      this.hasGap = true
      logger.warn('The pieces of an answer do not fit together', { modelId: this.modelId, type: chunk.type })
    }
    return this.log.add(chunk)
  }

  /** The answer as far as it has come. */
  private readAnswer(): ChatMessage | undefined {
    const { begun, anchorMessageId: id = crypto.randomUUID() } = this
    if (this.log.seq === 0) return begun
    const metadata = { ...begun?.metadata, ...this.answer.metadata }
    return { id, role: 'assistant', ...begun, parts: this.answer.read(), metadata }
  }

  /** True when the chunk began the first wait for consent, or ended the last one. */
  trackApprovals(chunk: ChatChunk): boolean {
    const { pendingApprovalToolCallIds: pending, runtimeTiming } = this
    const wasWaiting = this.isAwaitingApproval
    switch (chunk.type) {
      case 'tool-approval-request':
        pending.add(chunk.toolCallId)
        runtimeTiming.startApproval(chunk.approvalId, chunk.toolCallId)
        break
      case 'tool-output-available':
      case 'tool-output-error':
      case 'tool-output-denied':
        if (pending.delete(chunk.toolCallId)) runtimeTiming.finishApproval(chunk)
        break
      default:
        return false
    }
    return wasWaiting !== this.isAwaitingApproval
  }

  /** Brings everything of the execution to an end, except calls that wait for consent in a complete answer. */
  finish(outcome: ExecutionOutcome): void {
    this.timings.completedAt = performance.now()
    this.finalMessage = this.readAnswer()
    this.status = ({ success: 'done', paused: 'aborted', error: 'error' } as const)[outcome.status]
    if (outcome.status !== 'success') this.pendingApprovalToolCallIds.clear()
    this.runtimeTiming.closeOpenToolSpans()
    if (!this.isAwaitingApproval) {
      this.runtimeTiming.closeOpenSpans()
      this.runtimeTiming.complete()
    }
    this.endRootSpan(outcome)
  }

  private endRootSpan(outcome: ExecutionOutcome): void {
    const { rootSpan: span, finalMessage } = this
    this.rootSpan = undefined
    if (!span) return
    try {
      if (finalMessage) applyTurnOutputAttributes(span, finalMessage)
      if (outcome.status === 'success') return span.end('OK')
      if (outcome.status === 'paused') return span.end('ERROR', 'aborted')
      span.recordException({ name: outcome.error.name ?? 'StreamError', message: outcome.error.message })
      span.end('ERROR', outcome.error.message ?? 'stream execution errored')
    } catch (error) {
      logger.warn('Failed to end root span', serializeError(error))
    }
  }
}
