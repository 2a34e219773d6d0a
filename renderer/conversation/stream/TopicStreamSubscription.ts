import { LiveMessage } from '@shared/ai/LiveMessage'
import type { SerializedError } from '@shared/ai/serializedError'
import type { StreamStatus } from '@shared/data/cache'
import type { IpcEvents } from '@shared/ipc'
import type { AttachResult, StreamChunkPayload } from '@shared/ipc/aiStream'

import { cacheService } from '@renderer/services/cache/CacheService'
import { ipcApi } from '@renderer/services/ipcApi'
import { loggerService } from '@renderer/services/LoggerService'
import { classifyTurn } from '@renderer/services/turnState'

import { TopicListeners } from './TopicListeners'

const logger = loggerService.withContext('TopicStreamSubscription')

/** One answer of a turn: a model at work on a message, its anchor. */
export interface Branch {
  readonly executionId: string
  readonly anchorMessageId?: string
  /** All that was said so far. */
  readonly message: LiveMessage
  /** The last piece that is in it. */
  seq: number
  closed: boolean
  /** Something is missing, which was said in the log once. */
  hasGap?: boolean
  /** What went wrong is in it. */
  hasError?: boolean
}

/** How an answer ended. Whether it is stored by then, only the topic's status tells. */
export interface Terminal {
  isAbort: boolean
  isError: boolean
  anchorMessageId?: string
}
type TerminalListener = (executionId: string, terminal: Terminal) => void

/** Without an anchor it names all answers of the execution. */
const branchKey = (executionId: string, anchorMessageId?: string): string =>
  anchorMessageId === undefined ? executionId : `${executionId}\n${anchorMessageId}`

const STREAM_EVENTS = ['ai.stream.chunk', 'ai.stream.done', 'ai.stream.error'] as const
type StreamEvent = {
  [Name in (typeof STREAM_EVENTS)[number]]: { name: Name; payload: IpcEvents[Name] }
}[(typeof STREAM_EVENTS)[number]]

/** A detach ends the listening of the whole window, so that a subscription must know whether it has a successor. */
const current = new Map<string, TopicStreamSubscription>()

/**
 * Follows the answers of one topic by the rules in shared/ipc/aiStream.ts. The status record or an event tells that a
 * turn has begun; the main process then says what there was, and the events go on from there.
 */
export class TopicStreamSubscription {
  private readonly branches = new Map<string, Branch>()
  private readonly terminals = new Map<string, { executionId: string; terminal: Terminal }>()
  private readonly changes = new TopicListeners<[Branch]>('change listener threw')
  private readonly ends = new TopicListeners<Parameters<TerminalListener>>('terminal listener threw')
  private readonly states = new TopicListeners('topic state listener threw')
  private stops: (() => void)[] = []
  /** The turn that is followed, or of which the main process knows nothing. */
  private turnId: string | undefined
  /** What came while the main process was asked. */
  private kept: StreamEvent[] | undefined
  private isAttached = false
  private isDisposed = false
  private isOpen = false

  constructor(readonly topicId: string) {}

  listen(): void {
    if (this.stops.length > 0 || this.isDisposed) return
    current.set(this.topicId, this)
    this.stops = [
      ...STREAM_EVENTS.map((name) =>
        ipcApi.on(name, (payload) => this.hear({ name, payload } as StreamEvent)),
      ),
      cacheService.subscribe(this.statusKey, this.followStatus),
    ]
    this.followStatus()
  }

  /** The answer, made on demand; it is closed when it has ended already. */
  openBranch(executionId: string, anchorMessageId?: string): Branch {
    const key = branchKey(executionId, anchorMessageId)
    const closed = this.terminals.has(key) || this.terminals.has(executionId)
    const branch = this.branches.get(key) ?? createBranch({ executionId, anchorMessageId, closed })
    this.branches.set(key, branch)
    return branch
  }

  /** Forgets an answer and how it ended. */
  unregister(executionId: string, anchorMessageId?: string): void {
    const key = branchKey(executionId, anchorMessageId)
    const branch = this.branches.get(key)
    if (!branch) return
    branch.closed = true
    this.branches.delete(key)
    this.terminals.delete(key)
    this.terminals.delete(executionId)
    this.detachUnlessNeeded()
  }

  get isTopicOpen(): boolean {
    return this.isOpen
  }

  hasOpenBranch(executionId: string, anchorMessageId?: string): boolean {
    return this.branches.get(branchKey(executionId, anchorMessageId))?.closed === false
  }

  hasAnyOpenBranch(): boolean {
    return this.getOpenBranches().length > 0
  }

  private getOpenBranches(): Branch[] {
    return [...this.branches.values()].filter((branch) => !branch.closed)
  }

  /** Something was said. */
  onChange(listener: (branch: Branch) => void): () => void {
    return this.changes.add(this.topicId, listener)
  }

  /** Also tells, at once, of the answers that have ended before. */
  onExecutionTerminal(listener: TerminalListener): () => void {
    const stop = this.ends.add(this.topicId, listener)
    for (const { executionId, terminal } of this.terminals.values()) {
      this.ends.call(listener, [executionId, terminal], 'terminal listener threw during replay')
    }
    return stop
  }

  /** The topic began to be answered, or ceased to be. */
  onTopicStateChange(listener: () => void): () => void {
    return this.states.add(this.topicId, listener)
  }

  dispose(): void {
    if (this.isDisposed) return
    this.isDisposed = true
    if (current.get(this.topicId) === this) current.delete(this.topicId)
    for (const stop of this.stops) stop()
    this.forgetTurn()
    if (this.isAttached) this.detach()
  }

  // ---- turns --------------------------------------------------------------------------------------------

  private get statusKey() {
    return `topic.stream.statuses.${this.topicId}` as const
  }

  private followStatus = (): void => {
    // It is looked at again when the main process has answered.
    if (this.kept || this.isDisposed) return
    const record = cacheService.getShared(this.statusKey)
    const isLive = classifyTurn(record?.status).isStreamLive
    if (isLive && record?.turnId !== this.turnId) return void this.attach()
    if (record && record.turnId === this.turnId) this.endStored(record)
    this.setOpen(isLive)
  }

  /** What is stored has ended, even if this window was not told. */
  private endStored({ status, activeExecutions }: StreamStatus): void {
    const terminal = { isAbort: status === 'aborted', isError: status === 'error' }
    const coming = new Set(activeExecutions.map(({ anchorMessageId }) => anchorMessageId))
    for (const { executionId, anchorMessageId } of this.getOpenBranches()) {
      if (!coming.has(anchorMessageId ?? '')) this.terminate(executionId, terminal, anchorMessageId)
    }
  }

  private async attach(): Promise<void> {
    const { topicId } = this
    const kept: StreamEvent[] = (this.kept = [])
    const expectedTurnId = cacheService.getShared(this.statusKey)?.turnId
    let result: AttachResult | undefined
    try {
      result = await ipcApi.request('ai.stream.attach', { topicId })
      this.isAttached = true
    } catch (error) {
      logger.error('streamAttach failed', error)
    }
    if (this.isDisposed) {
      // Otherwise the main process would go on sending for ever.
      if (!current.has(topicId)) this.detach()
      return
    }
    this.kept = undefined
    // The next event of the turn asks again.
    if (!result) return this.terminateAll({ isAbort: false, isError: true })

    const turnId = 'turnId' in result ? result.turnId : expectedTurnId
    if (turnId !== this.turnId) this.forgetTurn()
    this.turnId = turnId
    this.join(result)
    // What came meanwhile and belongs to another turn is from an earlier one.
    for (const event of kept) if (event.payload.turnId === turnId) this.take(event)
    this.detachUnlessNeeded()
    this.followStatus()
  }

  /** Takes over what the main process knows of the turn. */
  private join(result: AttachResult): void {
    if (result.status !== 'attached') {
      const isError = result.status === 'error'
      const error = isError ? result.error : undefined
      return this.terminateAll({ isAbort: result.status === 'paused', isError }, error)
    }
    for (const { executionId, anchorMessageId, parts, seq, end, error } of result.executions) {
      const branch = createBranch({ executionId, anchorMessageId, message: new LiveMessage(parts) })
      this.branches.set(branchKey(executionId, anchorMessageId), branch)
      const said = result.bufferedChunks.filter((payload) => payload.executionId === executionId)
      for (const payload of said) this.add(branch, payload)
      branch.seq = seq
      if (parts.length > 0) this.changes.tell(this.topicId, branch)
      const terminal = { isAbort: end === 'paused', isError: end === 'error' }
      if (end) this.terminate(executionId, terminal, anchorMessageId, error)
    }
    this.setOpen(true)
  }

  /** An answer may go on under the same key, and must not be taken for ended. */
  private forgetTurn(): void {
    for (const branch of this.branches.values()) branch.closed = true
    this.branches.clear()
    this.terminals.clear()
  }

  private setOpen(isOpen: boolean): void {
    if (isOpen === this.isOpen) return
    this.isOpen = isOpen
    this.states.tell(this.topicId)
  }

  /** Once all who ask for something in the same breath have done so. */
  private detachUnlessNeeded(): void {
    queueMicrotask(() => {
      if (this.isAttached && !this.isDisposed && !this.isOpen && this.branches.size === 0) this.detach()
    })
  }

  private detach(): void {
    this.isAttached = false
    // A window that can't say so is gone, and hears nothing anyway.
    ipcApi.request('ai.stream.detach', { topicId: this.topicId }).catch(() => {})
  }

  // ---- events -------------------------------------------------------------------------------------------

  private hear(event: StreamEvent): void {
    if (event.payload.topicId !== this.topicId) return
    if (!this.kept && event.payload.turnId === this.turnId) return this.take(event)
    if (!this.kept) void this.attach()
    this.kept!.push(event)
  }

  private take({ name, payload }: StreamEvent): void {
    const { executionId, anchorMessageId } = payload
    if (name === 'ai.stream.chunk') {
      const branch = this.openBranch(payload.executionId, anchorMessageId)
      if (!branch.closed && payload.seq > branch.seq) this.add(branch, payload)
      return
    }
    const isError = name === 'ai.stream.error'
    const terminal = { isAbort: !isError && payload.status === 'paused', isError }
    const error = isError ? payload.error : undefined
    if (executionId) this.terminate(executionId, terminal, anchorMessageId, error)
    if (payload.isTopicDone || !executionId) this.terminateAll(terminal, executionId ? undefined : error)
    this.setOpen(!payload.isTopicDone)
  }

  private add(branch: Branch, { seq, chunk }: StreamChunkPayload): void {
    branch.seq = seq
    if (!branch.message.add(chunk) && !branch.hasGap) {
      branch.hasGap = true
      const { executionId } = branch
      logger.warn('A piece of an answer fits nothing before it', { executionId, type: chunk.type })
    }
    this.changes.tell(this.topicId, branch)
  }

  // ---- ends ---------------------------------------------------------------------------------------------

  /** Without an anchor it ends all answers of the execution. */
  private terminate(
    executionId: string,
    terminal: Terminal,
    anchorMessageId?: string,
    error?: SerializedError,
  ): void {
    const own = [...this.branches.values()].filter((branch) => branch.executionId === executionId)
    const anchors =
      anchorMessageId !== undefined || own.length === 0
        ? [anchorMessageId]
        : own.map((branch) => branch.anchorMessageId)
    for (const anchor of anchors) {
      const key = branchKey(executionId, anchor)
      const branch = this.branches.get(key)
      // An answer that is complete may still fail to be stored.
      if (branch && (!branch.closed || error)) this.close(branch, error)
      const record = { ...terminal, ...(anchor !== undefined && { anchorMessageId: anchor }) }
      this.terminals.set(key, { executionId, terminal: record })
      this.ends.tell(this.topicId, executionId, record)
    }
  }

  /** All that still go on. */
  private terminateAll(terminal: Terminal, error?: SerializedError): void {
    for (const { executionId, anchorMessageId } of this.getOpenBranches()) {
      this.terminate(executionId, terminal, anchorMessageId, error)
    }
  }

  /** The reader sees where the answer broke off, and why. */
  private close(branch: Branch, error: SerializedError | undefined): void {
    branch.closed = true
    // What the main process answered may come as an event, too.
    if (!error || branch.hasError) return
    branch.hasError = true
    branch.message.add({ type: 'data-error', data: { ...error } })
    this.changes.tell(this.topicId, branch)
  }
}

const createBranch = (branch: Pick<Branch, 'executionId' | 'anchorMessageId'> & Partial<Branch>): Branch => ({
  message: new LiveMessage(),
  seq: 0,
  closed: false,
  ...branch,
})
