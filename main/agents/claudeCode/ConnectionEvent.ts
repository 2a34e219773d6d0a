import type { ChatChunk } from '@shared/ai/chat'
import type { SharedCacheSchema } from '@shared/data/cache'
import type { DataParts } from '@shared/data/message'

import type { CommittedInvocation } from './InvocationUsage'

export type BackgroundTask = SharedCacheSchema[`agent.session.background_tasks.${string}`][number]
type ApiRetry = Omit<SharedCacheSchema[`agent.session.api_retry.${string}`], 'status' | 'startedAt'>
type SlashCommand = SharedCacheSchema[`agent.session.slash_commands.${string}`][number]
export type TaskEvent = DataParts['agent-task-event']
type CompactionAnchor = DataParts['compaction-anchor']

/** What the agent's program lets its session know, in the order in which it happened. */
export type ConnectionEvent =
  // ---- the answer
  | { type: 'chunk'; chunk: ChatChunk }
  /** The agent itself begins to speak anew, having read everything that it was told meanwhile. */
  | { type: 'response-start' }
  /** It speaks although nobody has asked: something in the background has come to an end. */
  | { type: 'autonomous-turn' }
  /** The turn is over; with an error, it failed, and the program lives on. */
  | { type: 'turn-complete'; error?: Error }
  | { type: 'usage'; invocation: CommittedInvocation }
  // ---- work that outlives the turn that began it
  | { type: 'background-work'; isActive: boolean }
  | { type: 'background-tasks'; tasks: BackgroundTask[] }
  | { type: 'task-event'; data: TaskEvent }
  /** A piece of what a subagent does; its call stands in an earlier message. */
  | { type: 'flow-chunk'; rootToolCallId: string; chunk: ChatChunk }
  // ---- the program
  | { type: 'api-retry'; retry: ApiRetry }
  | { type: 'compaction-start' }
  | { type: 'compaction-end'; anchor?: CompactionAnchor; error?: string }
  | { type: 'commands'; commands: SlashCommand[] }
  /** It has changed this by itself: it begins to plan, or its plan was accepted. */
  | { type: 'permission-mode'; permissionMode: string }
  /** The program goes on by this from now on, also after a restart. */
  | { type: 'resume-token'; resumeToken: string }
  /** The program is gone. Nothing comes after it. */
  | { type: 'end'; error: Error }
