import type { ApprovalDecision, MessagePart, StoredUIMessage } from '@shared/data/message'
import type { ThinkingOption } from '@shared/data/model'
import type { StreamAcknowledgement } from '@shared/ipc/aiStream'

import type { PendingSteer } from '../PendingSteers'
import type { PreparedModel } from '../StreamExecution'
import type { StreamLifecycle } from '../streamLifecycles'
import type { StreamListener } from '../StreamListener'

/** Prepares the turns of one kind of conversation. */
export interface ChatContextProvider {
  readonly name: string
  canHandle(topicId: string): boolean
  prepareDispatch(
    subscriber: StreamListener,
    request: StreamOpenRequest,
    options: DispatchOptions,
  ): Promise<PreparedDispatch | BlockedDispatch>
}

interface DispatchOptions {
  hasLiveStream: boolean
  /** The turn begins now or not at all: it neither joins a running one nor waits for it. */
  requireIdle?: boolean
  /** The session must still belong to this agent. */
  expectedAgentId?: string
}

export type StreamOpenRequest = { topicId: string } & (
  | NewTurn
  /** Goes on with an answer whose tool calls the user has decided on. */
  | { trigger: 'continue-conversation'; parentAnchorId: string; approvalDecisions: ApprovalDecision[] }
  /** Answers what the user said while the last answer was coming. */
  | ({ trigger: 'steer-continuation' } & PendingSteer)
)

export interface NewTurn {
  trigger: 'submit-message' | 'regenerate-message'
  /** Submit: the message below which the new one goes. Regenerate: the question to answer again. */
  parentAnchorId?: string
  userMessageParts?: MessagePart[]
  /** Who answers; none: the model of the topic's assistant. */
  mentionedModelIds?: string[]
  reasoningEffort?: ThinkingOption
  fastMode?: boolean
  /** Nobody sits before it who could answer a question or allow a tool, as with channels and tasks. */
  headless?: boolean
}

export interface PreparedDispatch {
  /** None when the message is only stored, to be answered after the running turn. */
  models: PreparedModel[]
  /** In the order in which they hear of an end. */
  listeners: StreamListener[]
  reservedMessages?: StoredUIMessage[]
  userMessageId?: string
  lifecycle?: StreamLifecycle
  pendingSteer?: PendingSteer
  /** The turn could not begin after all: what was reserved for it must not wait for an answer. */
  abandon?(error: unknown): void
}

/** Refused without an error. */
export interface BlockedDispatch {
  blocked: { reason: string; message?: string }
}

/** What a window learns of its request. */
export function acknowledge(
  { models, reservedMessages, userMessageId }: PreparedDispatch,
  { mode, executionIds }: { mode: 'started' | 'injected'; executionIds: string[] },
): StreamAcknowledgement {
  const reservedIds = reservedMessages?.flatMap(({ id, role }) => (role === 'assistant' ? id : [])) ?? []
  const anchorIds = models.flatMap(({ request: { messageId } }) => messageId ?? [])
  const placeholderIds = reservedIds.length > 0 ? reservedIds : anchorIds
  return {
    mode,
    ...(models.length > 1 && { executionIds }),
    ...(userMessageId && { userMessageId }),
    ...(reservedMessages && { reservedMessages }),
    ...(placeholderIds.length > 0 && { placeholderIds }),
  }
}
