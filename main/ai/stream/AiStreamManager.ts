import { type SerializedError, serializeError } from '@shared/ai/serializedError'
import { extractAgentSessionId } from '@shared/data/agent/topicId'
import type { StreamAnchor } from '@shared/data/cache'
import type { RuntimeSpan } from '@shared/data/message'
import type { AttachResult, StreamAcknowledgement } from '@shared/ipc/aiStream'
import { KeyedMutex } from '@shared/utils/keyedMutex'
import { setImmediate as nextTurn } from 'node:timers/promises'

import { application } from '../../core/application'
import {
  BaseService,
  DependsOn,
  type Disposable,
  Injectable,
  LifecycleState,
  Phase,
  ServicePhase,
} from '../../core/lifecycle'
import { loggerService } from '../../core/logger'
import { messageService } from '../../data/message/MessageService'
import { topicService } from '../../data/topic/TopicService'
import { keepAwake } from '../../services/power/keepAwake'
import { withActiveSpan } from '../observability/spans'
import { type ActiveWork, describeWork, findWritingWork, type WorkDescription } from './activeWork'
import { refuseApprovals } from './approvals'
import { describeForLateWindow } from './attachResult'
import { DecidedAnswers } from './DecidedAnswers'
import { endStaleAnswers } from './endStaleAnswers'
import { topicAnswers } from './MessageServiceBackend'
import { notifyOfAnswer, notifyOfRequest } from './notifyOfAnswer'
import { PauseHolds } from './PauseHolds'
import { type PendingSteer, PendingSteers } from './PendingSteers'
import { runExecution } from './runExecution'
import { type PreparedModel, StreamExecution } from './StreamExecution'
import { chatStreamLifecycle, promptStreamLifecycle, type StreamLifecycle } from './streamLifecycles'
import {
  belongsToTurn,
  isRendererListener,
  nullStreamListener,
  storesAnswers,
  type StreamListener,
} from './StreamListener'
import { TopicStream } from './TopicStream'
import {
  acknowledge,
  type BlockedDispatch,
  type ChatContextProvider,
  type StreamOpenRequest,
} from './turns/ChatContextProvider'
import { persistentChatContextProvider } from './turns/PersistentChatContextProvider'
import { preparePrompt, type PromptStream } from './turns/promptTurn'
import { WebContentsListener } from './WebContentsListener'

const logger = loggerService.withContext('AiStreamManager')

/** A service may be silent for so long within an answer, unless the request says otherwise. */
const IDLE_TIMEOUT_MS = 30 * 60_000
/** So long may a turn stay open while the user decides about a tool. */
const APPROVAL_IDLE_TIMEOUT_MS = 24 * 60 * 60_000

/**
 * Runs the turns of all conversations: `application.get('AiStreamManager')`. A topic has one turn at a time, in which one
 * or several models answer; the next one begins when all answers are stored.
 *
 * - `dispatch` admits a turn: it is prepared (turns/), registered with `send`, and answers by itself from then on.
 * - `StreamListener`s hear of everything; those that store the answers are among them.
 * - What the user says meanwhile waits in `PendingSteers`.
 */
@Injectable('AiStreamManager')
@ServicePhase(Phase.WhenReady)
@DependsOn(['AiService'])
export class AiStreamManager extends BaseService {
  private readonly streams = new Map<string, TopicStream>()
  private turnCount = 0
  private agents: AgentTopics | undefined

  private readonly reconciled = Promise.withResolvers<void>()
  private readonly dispatchLock = new KeyedMutex()
  private readonly inFlightDispatches = new Map<Promise<unknown>, string>()
  private readonly holds = new PauseHolds('AiStreamManager', () => this.steers.resume())
  private readonly steers = new PendingSteers({
    isPaused: () => this.isWriteQuiesced || this.state === LifecycleState.Stopping,
    untilStored: (topicId) => this.untilStored(topicId),
    hasLiveStream: (topicId) => this.hasLiveStream(topicId),
    answer: (topicId, steer) => this.answerSteer(topicId, steer),
  })

  private readonly decidedAnswers = new DecidedAnswers({
    findStream: (topicId) => this.streams.get(topicId),
    untilIdle: (topicId) => this.untilIdle(topicId),
    dispatch: (subscriber, request) => this.dispatch(subscriber, request),
  })

  protected override onInit(): void {
    endStaleAnswers(topicAnswers)
    this.reconciled.resolve()
    this.registerDisposable(application.get('AiService').registerTopicTurns(this.decidedAnswers))
    // Programs without windows have turns, too.
    const windows = application.getReady('WindowManager')
    if (windows) this.registerDisposable(windows.onWindowDestroyed(() => this.forgetClosedWindows()))
    this.registerDisposable(topicService.onDidDelete((ids) => ids.forEach((id) => this.forgetTopic(id))))
    this.registerDisposable(messageService.onDidDelete((ids) => this.endAnswers(ids)))
  }

  protected override async onStop(): Promise<void> {
    const live = [...this.streams.values()].filter((stream) => stream.isLive)
    if (live.length > 0) logger.info('Stopping active streams on shutdown', { count: live.length })
    for (const stream of live) stream.abort('app-shutdown')
    // All of them: an answer that the user has just ended may not be stored yet.
    await Promise.all([...this.streams.values()].map((stream) => stream.untilStored()))
    for (const topicId of this.streams.keys()) this.evictStream(topicId)
  }

  // ---- admitting a turn ---------------------------------------------------------------------------------

  /** `followers` hear of the turn as well, from its first piece on. */
  async dispatch(
    subscriber: StreamListener,
    request: StreamOpenRequest,
    followers: readonly StreamListener[] = [],
  ): Promise<StreamAcknowledgement> {
    const { topicId, trigger } = request
    await this.reconciled.promise
    return this.withDispatchLock(topicId, async () => {
      const isRefused = this.isWriteQuiesced && trigger !== 'steer-continuation'
      if (isRefused) return { mode: 'blocked', reason: 'paused' }
      const admission = this.dispatchStreamRequest(subscriber, request, followers)
      this.inFlightDispatches.set(admission, topicId)
      try {
        return await admission
      } finally {
        this.inFlightDispatches.delete(admission)
      }
    })
  }

  /** One at a time for a topic, in their order; not while a turn runs, only while it is prepared. */
  withDispatchLock<Result>(topicId: string, work: () => Promise<Result>): Promise<Result> {
    return this.dispatchLock.runExclusive(topicId, work)
  }

  private async dispatchStreamRequest(
    subscriber: StreamListener,
    request: StreamOpenRequest,
    followers: readonly StreamListener[],
  ): Promise<StreamAcknowledgement> {
    const { topicId, trigger } = request
    // The next turn is built on what the last one stores.
    if (!this.hasLiveStream(topicId)) await this.untilStored(topicId)
    const isBusy = trigger === 'submit-message' && this.steers.isLaunching(topicId)
    const hasLiveStream = this.hasLiveStream(topicId) || isBusy
    const agents = this.agents?.provider
    const provider = agents?.canHandle(topicId) ? agents : persistentChatContextProvider
    logger.debug('Dispatching stream request', { topicId, provider: provider.name })
    const prepared = await provider
      .prepareDispatch(subscriber, request, { hasLiveStream })
      .catch((error: unknown): BlockedDispatch => {
        if (!(error instanceof Error) || error.name !== 'AgentSessionWorkspaceError') throw error
        return { blocked: { reason: 'agent-session-workspace', message: error.message } }
      })
    if ('blocked' in prepared) return { mode: 'blocked', ...prepared.blocked }

    const { models, lifecycle, pendingSteer } = prepared
    if (pendingSteer) this.enqueuePendingSteer(topicId, pendingSteer)
    try {
      const listeners = [...prepared.listeners, ...followers]
      const waitingAnchors = trigger === 'continue-conversation' ? this.findWaiting(topicId, models) : []
      return acknowledge(prepared, this.send({ topicId, models, listeners, lifecycle, waitingAnchors }))
    } catch (error) {
      prepared.abandon?.(error)
      throw error
    }
  }

  /** The other answers of the topic's last turn whose calls wait for consent. */
  private findWaiting(topicId: string, models: readonly PreparedModel[]): StreamAnchor[] {
    const last = application.get('CacheService').getShared(`topic.stream.statuses.${topicId}`)
    const isContinued = ({ anchorMessageId }: StreamAnchor) =>
      models.some(({ request }) => request.messageId === anchorMessageId)
    return last?.awaitingApprovalAnchors.filter((anchor) => !isContinued(anchor)) ?? []
  }

  // ---- streams ------------------------------------------------------------------------------------------

  /** Registers a turn, whose answers begin at once. Without models the listeners join the running one. */
  send({ topicId, models, listeners, lifecycle = chatStreamLifecycle, waitingAnchors }: NewStream): {
    mode: 'started' | 'injected'
    executionIds: string[]
  } {
    const current = this.streams.get(topicId)
    if (current?.isLive && models.length > 0) {
      throw new Error(
        `send(): refusing to inject ${models.length} prepared model(s) onto live topic ${topicId} (raced a concurrent submit)`,
      )
    }
    if (models.length === 0) {
      for (const listener of listeners) current?.addListener(listener)
      const executionIds = current?.isLive ? current.getExecutions().map(({ modelId }) => modelId) : []
      return { mode: 'injected', executionIds }
    }
    const executionIds = models.map(({ modelId }) => modelId)
    const twice = executionIds.find((id, index) => executionIds.indexOf(id) !== index)
    if (twice) throw new Error(`send() got duplicate modelId ${twice} for topic ${topicId}`)

    this.evictStream(topicId)
    this.turnCount += 1
    const turnId = `${Date.now()}:${this.turnCount}`
    const executions = models.map((model) => new StreamExecution(model))
    const stream = new TopicStream(topicId, turnId, executions, listeners, lifecycle, waitingAnchors)
    this.streams.set(topicId, stream)
    lifecycle.onStatusChanged(stream)
    for (const execution of executions) {
      // Whatever happens in there happens after this function has returned.
      execution.loopPromise = Promise.resolve()
        .then(() => this.run(stream, execution))
        .catch((error: unknown) => logger.error('An answer has no end', serializeError(error)))
    }
    return { mode: 'started', executionIds }
  }

  /** One answer that no topic keeps. */
  streamPrompt({ listener, ...prompt }: PromptStream) {
    return this.send({
      topicId: prompt.streamId,
      models: [preparePrompt(prompt)],
      listeners: [listener].flat(),
      lifecycle: promptStreamLifecycle,
    })
  }

  hasLiveStream(topicId: string): boolean {
    return this.streams.get(topicId)?.isLive ?? false
  }

  /** False when there is no stream. */
  addListener(topicId: string, listener: StreamListener): boolean {
    const stream = this.streams.get(topicId)
    stream?.addListener(listener)
    return stream !== undefined
  }

  removeListener(topicId: string, listenerId: string): void {
    this.streams.get(topicId)?.removeListeners(({ id }) => id === listenerId)
  }

  /** An answer that was for such a window alone ends, also when no further piece of it would tell. */
  private forgetClosedWindows(): void {
    for (const stream of this.streams.values()) stream.removeListeners((listener) => !listener.isAlive())
  }

  private getListeners(topicId: string): StreamListener[] {
    return this.streams.get(topicId)?.getListeners() ?? []
  }

  /** For whoever looks for a mistake. */
  inspect(topicId: string) {
    return this.streams.get(topicId)?.inspect()
  }

  attach(windowId: string, topicId: string): AttachResult {
    const stream = this.streams.get(topicId)
    if (!stream?.lifecycle.canAttach(stream)) return { status: 'not-found' }
    const result = describeForLateWindow(stream)
    if (result.status === 'attached') stream.addListener(new WebContentsListener(windowId, topicId))
    return result
  }

  getDeferredToolOutput(topicId: string, toolCallId: string): { output: unknown } | undefined {
    const executions = this.streams.get(topicId)?.getExecutions() ?? []
    return executions.map(({ log }) => log.findToolOutput(toolCallId)).find(Boolean)
  }

  /** Ends a turn and keeps what was said; a turn that waits for the user's consent ends without it. */
  abort(topicId: string, reason: string): void {
    const stream = this.streams.get(topicId)
    if (stream?.isLive) {
      logger.info('Aborting stream', { topicId, reason })
      this.decidedAnswers.refuse(topicId)
      for (const { anchorMessageId } of stream.waitingAnchors) refuseApprovals(anchorMessageId)
      stream.waitingAnchors = []
      return stream.abort(reason)
    }
    const sessionId = extractAgentSessionId(topicId)
    if (sessionId !== undefined) return this.agents?.abortPendingTurn(sessionId, reason)
    const cache = application.get('CacheService')
    const key = `topic.stream.statuses.${topicId}` as const
    const last = cache.getShared(key)
    if (last?.status !== 'awaiting-approval') return
    for (const { anchorMessageId } of last.awaitingApprovalAnchors) refuseApprovals(anchorMessageId)
    this.evictStream(topicId)
    this.steers.drop(topicId, 'aborted')
    cache.setShared(key, { ...last, status: 'aborted', awaitingApprovalAnchors: [] })
  }

  private async run(stream: TopicStream, execution: StreamExecution): Promise<void> {
    const { topicId } = stream
    const { modelId, rootSpan, abortController, idleTimeoutMs: timeout = IDLE_TIMEOUT_MS } = execution
    const open = async () => {
      // Whoever has asked sees the question first: a long history takes the thread for a while.
      await nextTurn()
      const request = await execution.completeRequest((chunk) => stream.receive(execution, chunk))
      return application
        .get('AiService')
        .streamText({ ...request, hasPendingSteer: () => this.hasPendingSteer(topicId) })
    }
    const awake = keepAwake('answer', () => !execution.isAwaitingApproval)
    const outcome = await runExecution(() => (rootSpan ? withActiveSpan(rootSpan, open) : open()), {
      topicId,
      modelId,
      abortController,
      isRemote: !this.agents?.provider.canHandle(topicId),
      patience: () => (execution.isAwaitingApproval ? APPROVAL_IDLE_TIMEOUT_MS : timeout),
      onChunk(chunk) {
        const wasWaiting = execution.isAwaitingApproval
        stream.receive(execution, chunk)
        if (!wasWaiting && execution.isAwaitingApproval) notifyOfRequest(stream)
      },
    })
    awake.dispose()
    let next: 'steer' | 'agent' | undefined
    const isTurnOver = await stream.end(execution, outcome, () => {
      if (stream.status !== 'done') return false
      if (this.hasPendingSteer(topicId)) next = 'steer'
      else if (this.agents?.willContinueTopic(topicId)) next = 'agent'
      return next !== undefined
    })
    if (!isTurnOver) return
    if (next === 'steer') this.steers.schedule(topicId)
    // An agent's next turn takes the place of this one, or ends it.
    else if (!next) this.conclude(stream)
  }

  private conclude(stream: TopicStream): void {
    const { topicId, status, lifecycle } = stream
    // The end of a turn must not speak for the one that has taken its place.
    if (this.streams.get(topicId) !== stream) return
    if (status === 'error' || status === 'aborted') this.steers.drop(topicId, status)
    stream.isOver = true
    lifecycle.onStatusChanged(stream)
    stream.leaveAfter(lifecycle.gracePeriodMs, () => this.streams.delete(topicId))
    if ((status === 'done' || status === 'error') && lifecycle === chatStreamLifecycle) notifyOfAnswer(stream)
  }

  private evictStream(topicId: string): void {
    this.streams.get(topicId)?.leave()
    this.streams.delete(topicId)
  }

  /** Resolves when nothing of the topic's last turn is left to be stored. */
  private async untilStored(topicId: string): Promise<void> {
    await this.streams.get(topicId)?.untilStored()
  }

  /** Resolves when no turn of the topic runs, and none is about to begin by itself. */
  private async untilIdle(topicId: string): Promise<void> {
    while (this.hasLiveStream(topicId) || this.steers.isLaunching(topicId)) {
      await this.untilStored(topicId)
      await this.steers.untilLaunched(topicId)
    }
  }

  private forgetTopic(topicId: string): void {
    const stream = this.streams.get(topicId)
    stream?.removeListeners(storesAnswers)
    stream?.abort('topic-deleted')
    this.evictStream(topicId)
    this.steers.drop(topicId, 'deleted')
    application.get('CacheService').deleteShared(`topic.stream.statuses.${topicId}`)
  }

  /** Of messages that are deleted while they are written; other models go on. */
  private endAnswers(messageIds: readonly string[]): void {
    const executions = [...this.streams.values()].flatMap((stream) => stream.getExecutions())
    for (const execution of executions) {
      if (messageIds.includes(execution.anchorMessageId ?? '')) execution.abort('message-deleted')
    }
  }

  // ---- what the user says meanwhile ---------------------------------------------------------------------

  hasPendingSteer = (topicId: string): boolean => this.steers.has(topicId)

  private enqueuePendingSteer(topicId: string, steer: PendingSteer): void {
    const stream = this.streams.get(topicId)
    if (stream?.status === 'aborted' || stream?.status === 'error') {
      const { userMessageId } = steer
      const details = { topicId, userMessageId, terminal: stream.status }
      logger.warn('Steer landed after a non-clean terminal — dropping (row stays resendable)', details)
      return
    }
    this.steers.append(topicId, steer)
    if (!stream || stream.status === 'done') this.steers.schedule(topicId)
  }

  /** The windows that followed the last turn follow the answer, too. */
  private async answerSteer(topicId: string, steer: PendingSteer): Promise<string | undefined> {
    const former = this.streams.get(topicId)
    const windows = this.getListeners(topicId).filter(isRendererListener)
    const [subscriber = nullStreamListener, ...followers] = windows
    this.evictStream(topicId)
    try {
      const request = { topicId, trigger: 'steer-continuation' as const, ...steer }
      const acknowledgement = await this.dispatch(subscriber, request, followers)
      return acknowledgement.mode === 'blocked' ? undefined : acknowledgement.placeholderIds?.[0]
    } catch (failure) {
      const error = serializeError(failure)
      const { userMessageId } = steer
      logger.error('Chat steer continuation failed to launch', { topicId, userMessageId, error })
      if (former) {
        former.status = 'error'
        former.lifecycle.onStatusChanged(former)
        former.tellError(error)
      }
      this.steers.drop(topicId, 'error')
      return undefined
    }
  }

  // ---- tool approvals -----------------------------------------------------------------------------------

  /** A decision that was handed into the running stream. True when an answer was waiting for it. */
  resolveToolApproval(topicId: string, toolCallId: string): boolean {
    return this.streams.get(topicId)?.resolveToolApproval(toolCallId) ?? false
  }

  // ---- failures outside of an answer --------------------------------------------------------------------

  broadcastTopicError(topicId: string, modelId: string | undefined, error: SerializedError): void {
    this.streams.get(topicId)?.tellError(error, modelId)
  }

  // ---- turns of agents ----------------------------------------------------------------------------------

  /** Whoever runs agents says so once; what it gets back takes that back. */
  registerAgentTopics(agents: AgentTopics): () => void {
    this.agents = agents
    return () => (this.agents = undefined)
  }

  /** Takes the place of the session's last turn; its windows and channels stay. */
  startRuntimeTurn({ topicId, listeners, ...model }: RuntimeTurn) {
    const followers = this.getListeners(topicId).filter((listener) => !belongsToTurn(listener))
    this.evictStream(topicId)
    return this.send({ topicId, models: [model], listeners: [...followers, ...listeners] })
  }

  /** The turn has to wait and will come again: what there is of it is not stored. */
  async suspendUnadmittedRuntimeTurn(topicId: string): Promise<void> {
    const stream = this.streams.get(topicId)
    if (!stream?.isLive) return
    stream.removeListeners(belongsToTurn)
    await stream.untilStored()
  }

  /** False when nothing runs. */
  pauseRuntimeTurn(topicId: string, reason: string): boolean {
    const stream = this.streams.get(topicId)
    if (!stream?.isLive) return false
    logger.info('Pausing runtime stream turn', { topicId, reason })
    stream.abort(reason)
    return true
  }

  addCompletedRuntimeSpan(topicId: string, assistantMessageId: string, span: RuntimeSpan): boolean {
    const executions = this.streams.get(topicId)?.getExecutions() ?? []
    const execution = executions.find(({ anchorMessageId }) => anchorMessageId === assistantMessageId)
    execution?.runtimeTiming.addCompletedSpan(span)
    return execution !== undefined
  }

  /** The turn for which the last one was kept open can't begin. */
  terminateHeldTopicStream(topicId: string, modelId: string | undefined, error: SerializedError): void {
    const stream = this.streams.get(topicId)
    if (!stream) return
    stream.tellError(error, modelId)
    stream.status = 'error'
    this.conclude(stream)
  }

  // ---- quiet for a restore ------------------------------------------------------------------------------

  /** New turns are refused until the hold is given back; running ones go on. */
  pause(reason?: string): Disposable {
    return this.holds.hold(reason)
  }

  get isWriteQuiesced(): boolean {
    return this.holds.isHeld
  }

  /** Waits for everything that writes to the database. */
  drainInFlight({ timeoutMs }: { timeoutMs: number }): Promise<{ stragglerIds: string[] }> {
    return this.holds.drain(() => findWritingWork(this.getActiveWork()), timeoutMs)
  }

  listActiveWork(): WorkDescription[] {
    return describeWork(this.getActiveWork())
  }

  private getActiveWork(): ActiveWork {
    return {
      streams: [...this.streams.values()],
      dispatches: [...this.inFlightDispatches],
      continuations: this.steers.getLaunches(),
    }
  }
}

interface NewStream {
  topicId: string
  models: readonly PreparedModel[]
  listeners: readonly StreamListener[]
  lifecycle?: StreamLifecycle
  /** Answers of the last turn that wait on while another one goes on. */
  waitingAnchors?: readonly StreamAnchor[]
}

interface RuntimeTurn extends PreparedModel {
  topicId: string
  listeners: StreamListener[]
}

/** Whoever runs the sessions of agents. */
export interface AgentTopics {
  provider: ChatContextProvider
  /** Another turn follows by itself, so that the stream stays open. */
  willContinueTopic(topicId: string): boolean
  /** Gives up a turn that was accepted and has no stream yet. */
  abortPendingTurn(sessionId: string, reason: string): void
}
