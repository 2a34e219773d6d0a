import type { McpCatalogTool } from '../mcp'
import type { MessagePart } from '../message'

/**
 * Cache that the main process and all windows share until the program ends. A key that ends with an id is declared with
 * a placeholder: `jobs.state.${string}` stands for "jobs.state.4711".
 */
export interface SharedCacheSchema {
  [key: `agent.session.api_retry.${string}`]: ApiRetry
  [key: `agent.session.background_tasks.${string}`]: {
    id: string
    type: string
    description: string
    toolCallId?: string
  }[]
  [key: `agent.session.compaction.${string}`]:
    | { status: 'idle' }
    | { status: 'compacting'; startedAt: string; trigger?: string }
  [key: `agent.session.context_usage.${string}`]: {
    percentage?: number
    model: string
    [detail: string]: unknown
  }
  /** Message parts by session and message: "agent.session.flow_parts.<session>.<message>". */
  [key: `agent.session.flow_parts.${string}`]: MessagePart[]
  /**
   * Permission mode that the agent's program has set itself, as when a plan is accepted; absent while the agent's
   * setting holds.
   */
  [key: `agent.session.permission_mode.${string}`]: string
  /** Permission mode under which the agent is working now; absent while it is idle. */
  [key: `agent.session.running_mode.${string}`]: string
  [key: `agent.session.slash_commands.${string}`]: { name: string; description: string }[]
  /** Details of each background task, by task id. */
  [key: `agent.session.task_events.${string}`]: Record<string, Record<string, unknown>>
  /** Whether the user has turned off the question before an agent gets another model. */
  'agent.model_switch.is_unasked': boolean
  /** By backup target. */
  [key: `backup.state.${string}`]: BackupState
  /** Absent while the gateway is off. */
  'feature.api_gateway.running': boolean
  /** Why the gateway failed to start last time, in the user's language. */
  'feature.api_gateway.start_failure': string
  /** Latest version by tool name. */
  'feature.binary.latest_versions': Record<string, string>
  [key: `jobs.progress.${string}`]: { progress: number; [detail: string]: unknown }
  /** The job as the data API returns it; request "/jobs/:jobId" while it is absent. */
  [key: `jobs.state.${string}`]: { id: string; status: string; [field: string]: unknown }
  /** In percent. */
  [key: `knowledge.copy_progress.${string}`]: number
  [key: `knowledge.embedding_progress.${string}`]: number
  [key: `mcp.status.${string}`]: {
    state: 'connecting' | 'connected' | 'disabled' | 'error'
    lastCheckedAt: number
    lastError?: string
  }
  /** Tools of a server, disabled ones included; absent until the server was asked. */
  [key: `mcp.tools.${string}`]: McpCatalogTool[]
  /** State of each system-wide shortcut, by command. */
  'shortcut.global_states': Record<string, GlobalShortcutState>
  [key: `topic.api_retry.${string}`]: ApiRetry
  [key: `topic.stream.last_seen_completion.${string}`]: number
  /** By topic id, or for agent sessions by "agent-session:" and the session id. */
  [key: `topic.stream.statuses.${string}`]: StreamStatus
  /** Reading or editing position in a conversation or note; only windows know its form. */
  [key: `ui.last_place.${string}`]: object
  /**
   * Whether the main window hung or its page crashed. The next window then does not start with what was shown there.
   */
  'ui.tabs.has_failed': boolean
}

export type SharedCacheKey = keyof SharedCacheSchema

/** A failed request to a busy or faulty service that will be repeated. */
export interface ApiRetry {
  status: 'retrying'
  startedAt: string
  retryDelayMs: number
  attempt: number
  maxRetries: number
  errorCategory: string
  errorStatus?: number | undefined
}

export interface BackupState {
  isRunning: boolean
  /**
   * Time of the newest backup that this computer stored at the target; null without any, absent until the target was
   * asked.
   */
  lastTime?: number | null
  /** Why the latest attempt failed; "cleanup_failed" when only older backups could not be removed. */
  failure?: string
  /** One of the `backupErrorCodes`, when the failure has one. */
  failureCode?: string
}

export interface GlobalShortcutState {
  /**
   * "refused": another program uses the keys, or the user declined. "unsupported": this system has no global shortcuts.
   */
  state: 'active' | 'refused' | 'unsupported'
  /** The keys in the desktop's own words, where the desktop lets the user choose them. */
  keys?: string
}

export interface StreamStatus {
  status: 'pending' | 'streaming' | 'done' | 'aborted' | 'error' | 'awaiting-approval'
  turnId: string
  activeExecutions: StreamAnchor[]
  awaitingApprovalAnchors: StreamAnchor[]
  lastCompletedAt?: number
}

export interface StreamAnchor {
  executionId: string
  anchorMessageId: string
}
