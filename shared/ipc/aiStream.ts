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
 * How answers are streamed to a window.
 *
 * A turn is one round of answers in a topic. Each model that answers is an execution, identified by the model's unique
 * id, and fills one message, its anchor. A new turn has a new `turnId`, even if it continues the same message. The main
 * process numbers the chunks of an execution: `seq` is 1, 2, 3 … in each turn.
 *
 * To follow a topic:
 *
 * 1. Listen to the three events, then request "ai.stream.attach". Hold events back until it returns.
 * 2. "attached" contains everything so far: for each execution the parts that its message began with (start from these,
 *    not from the stored message, which may be ahead) and, in `bufferedChunks`, its chunks, with adjacent ones joined.
 *    An execution with an `end` is over; its end is not announced again.
 * 3. Continue with the events, those held back first. Skip chunks whose `seq` is not above the execution's `seq` in the
 *    response: it contains them.
 * 4. An event or a status record (shared cache, "topic.stream.statuses.<topic id>") with another `turnId` starts a new
 *    turn: forget how executions ended and go back to 1, to attach again.
 *
 * Streams that fill no message, such as translations, belong to the window that requested them: it listens, and never
 * attaches.
 *
 * Events say that an answer has ended, not that it is stored. It is stored when the status record no longer lists it in
 * `activeExecutions`, when the record's status is a final one, or when a new turn has started. Then the stored message
 * replaces the streamed one. Attaching later returns "done", "paused" or "error" for a while, then "not-found".
 */

const TopicSchema = z.strictObject({
  /** Id of a topic, "agent-session:" and the id of a session, or the id of a one-time stream. */
  topicId: z.string().min(1),
})

export const aiStreamRoutes = {
  /**
   * Starts a turn, which the calling window then follows. Other triggers, such as "steer-continuation", are reserved
   * for the main process.
   */
  'ai.stream.open': defineRoute({
    input: TopicSchema.extend({
      /** Answer a new message of the user, or answer an old one again. */
      trigger: z.enum(['submit-message', 'regenerate-message']),
      /**
       * Submit: the message below which the new one is added; absent: the topic's active one. Regenerate: the question.
       */
      parentAnchorId: z.string().min(1).optional(),
      userMessageParts: z.array(MessagePartSchema).min(1).optional(),
      /** Models that answer; absent or empty: the model of the topic's assistant. */
      mentionedModelIds: z.array(UniqueModelIdSchema).optional(),
      reasoningEffort: z.enum(['default', ...ReasoningEffortSchema.options]).optional(),
      fastMode: z.boolean().optional(),
    }),
    output: z.custom<StreamAcknowledgement>(),
  }),
  'ai.stream.attach': defineRoute({ input: TopicSchema, output: z.custom<AttachResult>() }),
  'ai.stream.detach': defineRoute({ input: TopicSchema, output: nothing }),
  /** Ends the turn and keeps the text so far. Tool calls that wait for approval count as denied. */
  'ai.stream.abort': defineRoute({ input: TopicSchema, output: nothing }),

  /** Returns a tool output that was too large to be sent with its chunk or message. */
  'ai.tool.get_result': defineRoute({
    input: TopicSchema.extend({ messageId: z.string().min(1), toolCallId: z.string().min(1) }),
    output: z.custom<{ found: false } | { found: true; output: unknown }>(),
  }),
  /** `ok` false: the tool does not run, and the same decision may be sent again. */
  'ai.tool.respond_approval': defineRoute({
    input: ApprovalDecisionSchema.extend({
      topicId: z.string().min(1).optional(),
      /** The message that contains the tool call. */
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
  /** Sent to main windows only. */
  'ai.topic.naming_failed': { message: string; kind?: FailureKind }
}

/** "blocked": refused without an error. "injected": the message is stored, and answered after the running turn. */
export type StreamAcknowledgement =
  | {
      mode: 'started' | 'injected'
      /** Set when several models answer. */
      executionIds?: string[]
      userMessageId?: string
      /** Messages that were stored for the turn, to be shown at once: the user's message and the empty answers. */
      reservedMessages?: StoredUIMessage[]
      /** Ids of the messages that the answers fill. */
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
  /** For joined chunks, the number of the last one. */
  seq: number
  chunk: ChatChunk
}

interface StreamEnd {
  topicId: string
  turnId: string
  anchorMessageId?: string
  /** Whether the turn is over: no execution is left, and none will follow by itself. */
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
  /** The turn is over and stored. `finalMessages` is keyed by execution. */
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
  /** Parts that the message had before this turn; empty unless the turn continues the message. */
  parts: MessagePart[]
  /** Number of the last chunk in `bufferedChunks`; 0 when there is none yet. */
  seq: number
  end?: 'success' | 'paused' | 'error'
  error?: SerializedError
}
