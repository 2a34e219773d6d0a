import { z } from 'zod'

import type { ChatChunk, ChatMessage } from '../ai/chat'
import type { SerializedError } from '../ai/serializedError'
import { ApprovalDecisionSchema } from '../data/message/approvals'
import type { MessagePart } from '../data/message/parts'
import { MessagePartSchema } from '../data/message/schemas'
import type { StoredUIMessage } from '../data/message/uiMessage'
import { ReasoningEffortSchema } from '../data/model/reasoning'
import { UniqueModelIdSchema } from '../data/model/uniqueModelId'
import type { FailureKind } from '../errors/failureKinds'
import { defineRoute, nothing } from './define'

/**
 * How answers reach a window.
 *
 * A turn is one round of answers in a topic; each model that answers is an execution, named by the model's unique id,
 * and fills one message, its anchor. A new turn has a new `turnId`, also when it goes on with the same message. The
 * pieces of an execution are numbered by the main process: `seq` is 1, 2, 3 … in each turn.
 *
 * To follow a topic:
 *
 * 1. Listen to the three events, then ask "ai.stream.attach". Keep events back until it answers.
 * 2. "attached" brings all that there was: for each execution the parts that its message began with (start from
 *    these, not from the stored message, which may be ahead) and, in `bufferedChunks`, its pieces, neighbours joined.
 *    An execution with an `end` says no more; its end is not announced again.
 * 3. Go on with the events, those kept back first. Leave out chunks whose `seq` is not above the execution's `seq` in
 *    the answer: they are in it.
 * 4. An event or a status record (shared cache, "topic.stream.statuses.<topic id>") with another `turnId` begins a new
 *    turn: forget how executions ended and go back to 1, for the new beginning.
 *
 * Streams that fill no message, such as translations, belong to the window that asked for them: it listens, and never
 * attaches.
 *
 * Events say that an answer has ended, not that it is stored. It is when the status record no longer holds it in
 * `activeExecutions`, when the record's status is a final one, or when a new turn has begun. Then the stored message takes the
 * place of the live one. Attaching later than that gives "done", "paused" or "error" for a while, then "not-found".
 */

const TopicSchema = z.strictObject({
  /** A topic's id, "agent-session:" and a session's id, or the id of a one-time stream. */
  topicId: z.string().min(1),
})

export const aiStreamRoutes = {
  /** A new turn, followed by the calling window. "steer-continuation" and the like are the main process's own. */
  'ai.stream.open': defineRoute({
    input: TopicSchema.extend({
      /** Answer a new message of the user, or answer an old one again. */
      trigger: z.enum(['submit-message', 'regenerate-message']),
      /** Submit: the message below which the new one goes; absent: the topic's active one. Regenerate: the question. */
      parentAnchorId: z.string().min(1).optional(),
      userMessageParts: z.array(MessagePartSchema).min(1).optional(),
      /** Who answers; absent or empty: the model of the topic's assistant. */
      mentionedModelIds: z.array(UniqueModelIdSchema).optional(),
      reasoningEffort: z.enum(['default', ...ReasoningEffortSchema.options]).optional(),
      fastMode: z.boolean().optional(),
    }),
    output: z.custom<StreamAcknowledgement>(),
  }),
  'ai.stream.attach': defineRoute({ input: TopicSchema, output: z.custom<AttachResult>() }),
  'ai.stream.detach': defineRoute({ input: TopicSchema, output: nothing }),
  /** Ends the turn and keeps what was said. Calls that wait for consent count as refused. */
  'ai.stream.abort': defineRoute({ input: TopicSchema, output: nothing }),

  /** A tool output that was too large to come with its piece or message. */
  'ai.tool.get_result': defineRoute({
    input: TopicSchema.extend({ messageId: z.string().min(1), toolCallId: z.string().min(1) }),
    output: z.custom<{ found: false } | { found: true; output: unknown }>(),
  }),
  /** `ok` false: the tool does not run; the same answer may be given again. */
  'ai.tool.respond_approval': defineRoute({
    input: ApprovalDecisionSchema.extend({
      topicId: z.string().min(1).optional(),
      /** The message that holds the call. */
      anchorId: z.string().min(1).optional(),
    }),
    output: z.object({ ok: z.boolean() }),
  }),
}

export interface AiStreamEvents {
  'ai.stream.chunk': StreamChunkPayload
  'ai.stream.done': StreamEnd & { executionId: string; status: 'success' | 'paused' }
  /** Without `executionId` the whole turn failed, for instance because an answer could not be stored. */
  'ai.stream.error': StreamEnd & { executionId?: string; error: SerializedError }
  'ai.topic.auto_renamed': { topicId: string }
  'ai.agent.session.auto_renamed': { sessionId: string }
  /** To main windows alone. */
  'ai.topic.naming_failed': { message: string; kind?: FailureKind }
}

/** "blocked": refused without an error. "injected": the message is stored, and answered after the running turn. */
export type StreamAcknowledgement =
  | {
      mode: 'started' | 'injected'
      /** When several models answer. */
      executionIds?: string[]
      userMessageId?: string
      /** What was stored for the turn, to be shown at once: the user's message and the empty answers. */
      reservedMessages?: StoredUIMessage[]
      /** The messages that the answers fill. */
      placeholderIds?: string[]
    }
  | {
      mode: 'blocked'
      /** "paused" while a backup is being restored, "agent-session-workspace", or an agent's own. */
      reason: string
      message?: string
    }

export interface StreamChunkPayload {
  topicId: string
  turnId: string
  executionId: string
  /** Absent in streams that fill no message, such as translations. */
  anchorMessageId?: string
  /** Of pieces that were joined, the last. */
  seq: number
  chunk: ChatChunk
}

interface StreamEnd {
  topicId: string
  turnId: string
  anchorMessageId?: string
  /** No execution of the turn is left, and nothing follows it by itself. */
  isTopicDone: boolean
}

export type AttachResult =
  | { status: 'not-found' }
  | {
      status: 'attached'
      turnId: string
      executions: AttachedExecution[]
      bufferedChunks: StreamChunkPayload[]
    }
  /** Over and stored. `finalMessages` goes by execution. */
  | {
      status: 'done' | 'paused'
      turnId: string
      finalMessage?: ChatMessage
      finalMessages: Record<string, ChatMessage>
    }
  | { status: 'error'; turnId: string; error?: SerializedError }

export interface AttachedExecution {
  executionId: string
  anchorMessageId?: string
  /** What the message held before this turn; empty unless the turn goes on with it. */
  parts: MessagePart[]
  /** The last piece in `bufferedChunks`; 0 when there was none yet. */
  seq: number
  end?: 'success' | 'paused' | 'error'
  error?: SerializedError
}
