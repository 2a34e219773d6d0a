import type { ChatChunk } from '@shared/ai/chat'
import { type SerializedError, serializeError } from '@shared/ai/serializedError'
import type { StreamAnchor, StreamStatus } from '@shared/data/cache'

import { loggerService } from '../../core/logger'
import type { ExecutionOutcome, StreamExecution } from './StreamExecution'
import type { StreamLifecycle } from './streamLifecycles'
import {
  isRendererListener,
  storesAnswers,
  type StreamExecutionResult,
  type StreamListener,
} from './StreamListener'

const logger = loggerService.withContext('AiStreamManager')

type TopicStatus = StreamStatus['status']

const isLiveStatus = (status: TopicStatus): boolean => status === 'pending' || status === 'streaming'

/**
 * One turn of a topic: the models that answer it and everybody who listens. It outlives its last answer for a while, for
 * windows that come late.
 */
export class TopicStream {
  status: TopicStatus = 'pending'
  /** All answers are stored and the last status is announced. */
  isOver = false
  private readonly executions: ReadonlyMap<string, StreamExecution>
  private readonly listeners = new Map<string, StreamListener>()
  private readonly deliveries = new Set<Promise<void>>()
  private leavingTimer: NodeJS.Timeout | undefined

  constructor(
    readonly topicId: string,
    readonly turnId: string,
    executions: readonly StreamExecution[],
    listeners: readonly StreamListener[],
    readonly lifecycle: StreamLifecycle,
    /** Answers of an earlier turn whose tool calls still wait for consent, while another one of them goes on. */
    public waitingAnchors: readonly StreamAnchor[] = [],
  ) {
    this.executions = new Map(executions.map((execution) => [execution.modelId, execution]))
    for (const listener of listeners) this.listeners.set(listener.id, listener)
    if (executions.every((execution) => execution.abortController.signal.aborted)) this.status = 'aborted'
  }

  get isLive(): boolean {
    return isLiveStatus(this.status)
  }

  /** Whether it is writing this message. */
  isFilling(messageId: string): boolean {
    return this.getExecutions().some((other) => other.anchorMessageId === messageId && !other.isStored)
  }

  getExecutions(): StreamExecution[] {
    return [...this.executions.values()]
  }

  inspect() {
    const { topicId, status } = this
    return {
      topicId,
      status,
      isMultiModel: this.executions.size > 1,
      listenerIds: [...this.listeners.keys()],
      executions: this.getExecutions().map((execution) => ({
        modelId: execution.modelId,
        status: execution.status,
        abortSignal: execution.abortController.signal,
        bufferedChunkCount: execution.log.read().length,
        finalMessage: execution.finalMessage,
        timings: { ...execution.timings },
      })),
    }
  }

  // ---- listeners ----------------------------------------------------------------------------------------

  getListeners(): StreamListener[] {
    return [...this.listeners.values()]
  }

  /** Who is new hears all that was said so far; windows ask for it themselves. */
  addListener(listener: StreamListener): void {
    const isNew = !this.listeners.has(listener.id)
    this.listeners.set(listener.id, listener)
    if (!isNew || isRendererListener(listener)) return
    for (const execution of this.getExecutions()) {
      for (const { chunk, seq } of execution.log.read()) this.tell(listener, execution, chunk, seq)
    }
  }

  removeListeners(isMeant: (listener: StreamListener) => boolean): void {
    for (const listener of this.getListeners().filter(isMeant)) {
      this.listeners.delete(listener.id)
      listener.onRemoved?.()
    }
    this.endUnlessHeard()
  }

  // ---- pieces -------------------------------------------------------------------------------------------

  receive(execution: StreamExecution, chunk: ChatChunk): void {
    if (!this.isLive) return
    const isAnnounced = this.status === 'streaming'
    const isWaitChanged = execution.trackApprovals(chunk)
    this.status = 'streaming'
    if (!isAnnounced || isWaitChanged) this.lifecycle.onStatusChanged(this)
    const seq = execution.add(chunk)
    for (const listener of this.listeners.values()) this.tell(listener, execution, chunk, seq)
    this.endUnlessHeard()
  }

  /** Each further piece would be paid for. */
  private endUnlessHeard(): void {
    if (this.isLive && this.lifecycle.isForListeners && this.listeners.size === 0)
      this.abort('no-subscribers')
  }

  private tell(listener: StreamListener, execution: StreamExecution, chunk: ChatChunk, seq: number): void {
    if (!this.isReachable(listener)) return
    const { turnId } = this
    try {
      listener.onChunk(chunk, execution.modelId, execution.anchorMessageId, { turnId, seq })
    } catch (error) {
      this.reportFailure(listener, 'onChunk', error)
    }
  }

  /** The user's answer was handed into the running stream. */
  resolveToolApproval(toolCallId: string): boolean {
    const waiting = this.getExecutions().filter((execution) =>
      execution.pendingApprovalToolCallIds.delete(toolCallId),
    )
    for (const execution of waiting) execution.runtimeTiming.finishApproval({ toolCallId })
    if (this.isLive && waiting.some((execution) => !execution.isAwaitingApproval)) {
      this.lifecycle.onStatusChanged(this)
    }
    return waiting.length > 0
  }

  // ---- ends ---------------------------------------------------------------------------------------------

  /** Resolves when all answers have ended and are stored. */
  async untilStored(): Promise<void> {
    await Promise.all(this.getExecutions().map((execution) => execution.loopPromise))
  }

  /** The user has decided on all calls of this answer. */
  stopWaitingFor(messageId: string): void {
    this.waitingAnchors = this.waitingAnchors.filter(({ anchorMessageId }) => anchorMessageId !== messageId)
    for (const execution of this.getExecutions()) {
      if (execution.anchorMessageId === messageId) execution.pendingApprovalToolCallIds.clear()
    }
    this.lifecycle.onStatusChanged(this)
  }

  leaveAfter(milliseconds: number, forget: () => void): void {
    this.leavingTimer = setTimeout(forget, milliseconds)
  }

  /** Another turn takes its place. */
  leave(): void {
    clearTimeout(this.leavingTimer)
  }

  abort(reason: unknown): void {
    this.status = 'aborted'
    for (const execution of this.getExecutions()) execution.abort(reason)
  }

  /**
   * Tells the end of one answer. The last one decides how the turn ended; resolves to true for it, when all answers are
   * stored. `continues` says whether another turn follows by itself.
   */
  async end(
    execution: StreamExecution,
    outcome: ExecutionOutcome,
    continues: (stream: TopicStream) => boolean,
  ): Promise<boolean> {
    execution.finish(outcome)
    const isLast = this.getExecutions().every((other) => other === execution || other.result)
    if (isLast) this.status = this.resolveTerminalStatus()
    const result = {
      ...outcome,
      turnId: this.turnId,
      modelId: execution.modelId,
      anchorMessageId: execution.anchorMessageId,
      isTopicDone: isLast && !continues(this),
      finalMessage: execution.finalMessage,
      hasBegun: execution.log.seq > 0,
      timings: { ...execution.timings },
      runtimeTiming: execution.runtimeTiming.snapshot(),
    }
    execution.result = result
    const delivery = this.deliver(result)
    this.deliveries.add(delivery)
    await delivery
    execution.isStored = true
    if (isLast) await Promise.all(this.deliveries)
    else if (this.isLive) this.lifecycle.onStatusChanged(this)
    return isLast
  }

  /** The turn failed outside of its answers, for instance because one could not be stored. */
  tellError(error: SerializedError, modelId?: string): void {
    const { turnId } = this
    const others = this.getListeners().filter((listener) => !storesAnswers(listener))
    void this.deliver({ status: 'error', turnId, modelId, error, isTopicDone: true }, others)
  }

  /** One listener after the other, in their order: who asked for the turn hears of its end before it is stored. */
  private async deliver(result: StreamExecutionResult, listeners = this.getListeners()): Promise<void> {
    const event = ({ success: 'onDone', paused: 'onPaused', error: 'onError' } as const)[result.status]
    for (const listener of listeners) {
      if (!this.isReachable(listener)) continue
      try {
        await listener[event](result as never)
      } catch (error) {
        this.reportFailure(listener, event, error)
      }
    }
  }

  private resolveTerminalStatus(): TopicStatus {
    const executions = this.getExecutions()
    if (executions.every(({ status }) => status === 'aborted')) return 'aborted'
    if (executions.some(({ status }) => status === 'error')) return 'error'
    const isWaiting = this.waitingAnchors.length > 0 || executions.some((other) => other.isAwaitingApproval)
    return isWaiting ? 'awaiting-approval' : 'done'
  }

  private isReachable(listener: StreamListener): boolean {
    if (listener.isAlive()) return true
    this.listeners.delete(listener.id)
    return false
  }

  private reportFailure({ id: listenerId }: StreamListener, event: string, error: unknown): void {
    const { topicId } = this
    logger.warn('Listener threw', { topicId, listenerId, event, err: serializeError(error) })
  }
}
