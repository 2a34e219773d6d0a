import type { MessagePart } from '@shared/data/message'

import { drawIntervalOfMessage, requestFrameAt } from '@renderer/services/drawInterval'
import { loggerService } from '@renderer/services/LoggerService'
import type { UiMessage } from '@renderer/services/messages/messageListItem'

import { shareSettledPartReferences } from './settledParts'
import { TopicListeners } from './TopicListeners'
import { type Branch, type Terminal, TopicStreamSubscription } from './TopicStreamSubscription'

const logger = loggerService.withContext('ExecutionStreamOverlayService')

/** What is still coming in a topic, or has come and isn't read from the database yet. */
export interface LiveView {
  /** By message. */
  overlay: Readonly<Record<string, MessagePart[]>>
  liveAssistants: readonly UiMessage[]
}

export const EMPTY_VIEW: LiveView = Object.freeze({ overlay: Object.freeze({}), liveAssistants: [] })

export interface FinishEvent extends Pick<Terminal, 'isAbort' | 'isError'> {
  message: UiMessage
}
type FinishListener = (executionId: string, event: FinishEvent) => void

/** The page hears of what has come with every second drawing; its texts grow evenly between. */
const LEAST_REST_MS = 75
/** Topics that nobody looks at are kept up to this number, so that an answer is there when the user comes back. */
const MAX_ENTRIES = 32

interface Entry {
  readonly topicId: string
  readonly sub: TopicStreamSubscription
  refCount: number
  /** By message. */
  snapshots: ReadonlyMap<string, UiMessage>
  view: LiveView
  /** By message: what was said and isn't shown yet. */
  pending: Map<string, Branch>
  cancelFrame: (() => void) | undefined
  /** When what has come may be shown. */
  nextFlushAt: number
  lastActiveAt: number
}

/**
 * Shows the answers that are still coming, step by step. An answer that has ended stays until its stored message
 * was read: then `disposeOverlay` gives its place away.
 */
export class ExecutionStreamOverlayService {
  private readonly entries = new Map<string, Entry>()
  // A view may listen a moment before it acquires the topic.
  private readonly listeners = new TopicListeners('overlay listener threw')
  private readonly finishListeners = new TopicListeners<Parameters<FinishListener>>('finish listener threw')

  /** Whoever shows a topic holds it meanwhile. */
  acquire(topicId: string): void {
    const entry = this.entries.get(topicId) ?? this.createEntry(topicId)
    entry.refCount += 1
    entry.lastActiveAt = Date.now()
    this.flush(entry)
  }

  release(topicId: string): void {
    const entry = this.entries.get(topicId)
    if (!entry) return
    entry.refCount = Math.max(0, entry.refCount - 1)
    this.dropUnlessNeeded(entry)
  }

  subscribe(topicId: string, listener: () => void): () => void {
    return this.listeners.add(topicId, listener)
  }

  /** The same view until something changes. */
  getView(topicId: string): LiveView {
    return this.entries.get(topicId)?.view ?? EMPTY_VIEW
  }

  onFinish(topicId: string, listener: FinishListener): () => void {
    return this.finishListeners.add(topicId, listener)
  }

  /** The stored message has taken the place of the live one. Does nothing while it is still being written. */
  disposeOverlay(topicId: string, messageId: string): void {
    this.remove(topicId, [messageId])
  }

  /** Removes everything that isn't being written any more. */
  reset(topicId: string): void {
    const { snapshots, pending } = this.entries.get(topicId) ?? {}
    this.remove(topicId, [...(snapshots?.keys() ?? []), ...(pending?.keys() ?? [])])
  }

  /** Removes everything; an answer that goes on comes back with its next piece. */
  clear(topicId: string): void {
    this.reset(topicId)
    const entry = this.entries.get(topicId)
    entry?.pending.clear()
    if (entry?.snapshots.size) this.commit(entry, new Map())
  }

  // ---- entries ------------------------------------------------------------------------------------------

  private createEntry(topicId: string): Entry {
    this.evict()
    const sub = new TopicStreamSubscription(topicId)
    const entry: Entry = {
      topicId,
      sub,
      refCount: 0,
      snapshots: new Map(),
      view: EMPTY_VIEW,
      pending: new Map(),
      cancelFrame: undefined,
      nextFlushAt: 0,
      lastActiveAt: Date.now(),
    }
    this.entries.set(topicId, entry)
    sub.onChange((branch) => this.queue(entry, branch))
    sub.onExecutionTerminal((executionId, terminal) => this.finish(entry, executionId, terminal))
    sub.onTopicStateChange(() => this.dropUnlessNeeded(entry))
    if (topicId) sub.listen()
    return entry
  }

  private evict(): void {
    while (this.entries.size >= MAX_ENTRIES) {
      const idle = [...this.entries.values()].filter((entry) => entry.refCount === 0)
      const [oldest] = idle.toSorted((a, b) => a.lastActiveAt - b.lastActiveAt)
      if (!oldest) return
      const { topicId, lastActiveAt, sub } = oldest
      const state = { entryCount: this.entries.size, isLive: sub.hasAnyOpenBranch() }
      logger.error('evicting stale overlay entry', { topicId, ...state, idleMs: Date.now() - lastActiveAt })
      this.discard(oldest)
    }
  }

  private dropUnlessNeeded(entry: Entry): void {
    const { refCount, sub, snapshots, pending } = entry
    if (refCount > 0 || sub.isTopicOpen || sub.hasAnyOpenBranch()) return
    if (snapshots.size === 0 && pending.size === 0) this.discard(entry)
  }

  private discard(entry: Entry): void {
    if (this.entries.get(entry.topicId) === entry) this.entries.delete(entry.topicId)
    entry.cancelFrame?.()
    entry.sub.dispose()
  }

  // ---- what is shown ------------------------------------------------------------------------------------

  private queue(entry: Entry, branch: Branch): void {
    // Streams that fill no message have no place in a conversation.
    if (branch.anchorMessageId === undefined) return
    entry.pending.set(branch.anchorMessageId, branch)
    // Without anybody who looks, it waits for the next one who does.
    if (entry.refCount > 0) entry.cancelFrame ??= requestFrameAt(entry.nextFlushAt, () => this.flush(entry))
  }

  private flush(entry: Entry): void {
    entry.cancelFrame?.()
    entry.cancelFrame = undefined
    if (entry.pending.size === 0) return
    const snapshots = new Map(entry.snapshots)
    for (const [id, branch] of entry.pending) snapshots.set(id, takeSnapshot(branch, snapshots.get(id)))
    const rests = [...entry.pending.keys()].map((id) => drawIntervalOfMessage(snapshots.get(id)!))
    entry.nextFlushAt = performance.now() + Math.max(LEAST_REST_MS, ...rests)
    entry.pending.clear()
    this.commit(entry, snapshots)
  }

  private commit(entry: Entry, snapshots: ReadonlyMap<string, UiMessage>): void {
    entry.snapshots = snapshots
    entry.view = computeView(snapshots)
    entry.lastActiveAt = Date.now()
    this.listeners.tell(entry.topicId)
  }

  private remove(topicId: string, messageIds: readonly string[]): void {
    const entry = this.entries.get(topicId)
    if (!entry) return
    const { sub, pending } = entry
    const snapshots = new Map(entry.snapshots)
    for (const id of messageIds) {
      const executionId = pending.get(id)?.executionId ?? snapshots.get(id)?.metadata?.modelId
      if (executionId === undefined || sub.hasOpenBranch(executionId, id)) continue
      sub.unregister(executionId, id)
      pending.delete(id)
      snapshots.delete(id)
    }
    if (snapshots.size < entry.snapshots.size) this.commit(entry, snapshots)
    this.dropUnlessNeeded(entry)
  }

  private finish(
    entry: Entry,
    executionId: string,
    { anchorMessageId: id, isAbort, isError }: Terminal,
  ): void {
    if (id === undefined) return
    const message = takeSnapshot(entry.sub.openBranch(executionId, id), entry.snapshots.get(id))
    this.finishListeners.tell(entry.topicId, executionId, { message, isAbort, isError })
  }
}

/** The previous message itself when nothing was added to it. */
function takeSnapshot({ executionId, anchorMessageId, message }: Branch, previous?: UiMessage): UiMessage {
  const parts = shareSettledPartReferences(previous?.parts, message.read())
  if (previous?.parts === parts) return previous
  const metadata = previous?.metadata ?? { modelId: executionId, status: 'pending', isActiveBranch: true }
  return { id: anchorMessageId!, role: 'assistant', parts, metadata }
}

function computeView(snapshots: ReadonlyMap<string, UiMessage>): LiveView {
  const liveAssistants = [...snapshots.values()]
  if (liveAssistants.length === 0) return EMPTY_VIEW
  return { overlay: Object.fromEntries(liveAssistants.map(({ id, parts }) => [id, parts])), liveAssistants }
}

export const executionStreamOverlayService = new ExecutionStreamOverlayService()
