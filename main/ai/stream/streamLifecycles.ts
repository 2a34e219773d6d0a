import type { StreamAnchor } from '@shared/data/cache'

import { application } from '../../core/application'
import type { StreamExecution } from './StreamExecution'
import type { TopicStream } from './TopicStream'

/** What a kind of stream shows of itself, and how long it stays after its end. */
export interface StreamLifecycle {
  readonly name: string
  /** The status changed, or which answers are still coming, or which wait for consent. */
  onStatusChanged(stream: TopicStream): void
  /** Whether windows may join it later. */
  canAttach(stream: TopicStream): boolean
  /** The stream ends when nobody listens any more. */
  readonly isForListeners?: boolean
  /** Milliseconds that an ended stream stays for those who come late. */
  readonly gracePeriodMs: number
}

const CHAT_GRACE_MS = 30_000

/** All windows follow the status of a conversation in the shared cache, where the last one stays. */
export const chatStreamLifecycle: StreamLifecycle = {
  name: 'chat',
  gracePeriodMs: CHAT_GRACE_MS,
  canAttach: () => true,
  onStatusChanged(stream) {
    const { topicId, turnId, status } = stream
    const cache = application.get('CacheService')
    const key = `topic.stream.statuses.${topicId}` as const
    const executions = stream.getExecutions()
    const lastCompletedAt = status === 'done' ? Date.now() : cache.getShared(key)?.lastCompletedAt
    cache.setShared(key, {
      status,
      turnId,
      activeExecutions: anchorsOf(executions.filter((execution) => !execution.isStored)),
      awaitingApprovalAnchors: [
        ...stream.waitingAnchors,
        ...anchorsOf(executions.filter((execution) => execution.isAwaitingApproval)),
      ],
      ...(lastCompletedAt !== undefined && { lastCompletedAt }),
    })
  },
}

/** One-time streams belong to whoever opened them. */
export const promptStreamLifecycle: StreamLifecycle = {
  name: 'prompt',
  isForListeners: true,
  gracePeriodMs: 0,
  canAttach: () => false,
  onStatusChanged: () => {},
}

const anchorsOf = (executions: readonly StreamExecution[]): StreamAnchor[] =>
  executions.map(({ modelId: executionId, anchorMessageId = '' }) => ({ executionId, anchorMessageId }))
