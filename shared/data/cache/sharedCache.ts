import type { McpCatalogTool } from '../mcp'
import type { MessagePart } from '../message'

/**
 * What the main process and all windows see alike until the program ends. A key with an id at its end is
 * written here with a placeholder: `jobs.state.${string}` stands for "jobs.state.4711".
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
  /** By session and message: "agent.session.flow_parts.<session>.<message>". */
  [key: `agent.session.flow_parts.${string}`]: MessagePart[]
  /** Once the program has changed it by itself, as when a plan is accepted; absent while the agent's setting holds. */
  [key: `agent.session.permission_mode.${string}`]: string
  /** Under which the agent works at this moment; absent while it doesn't. */
  [key: `agent.session.running_mode.${string}`]: string
  [key: `agent.session.slash_commands.${string}`]: { name: string; description: string }[]
  /** Task id → what is known of the task. */
  [key: `agent.session.task_events.${string}`]: Record<string, Record<string, unknown>>
  /** The person no longer wants to be asked before an agent gets another model. */
  'agent.model_switch.is_unasked': boolean
  /** By target. */
  [key: `backup.state.${string}`]: BackupState
  /** Absent while the gateway is off. */
  'feature.api_gateway.running': boolean
  /** Why its last start has failed, in the person's language. */
  'feature.api_gateway.start_failure': string
  /** Tool name → version. */
  'feature.binary.latest_versions': Record<string, string>
  [key: `jobs.progress.${string}`]: { progress: number; [detail: string]: unknown }
  /** The job as the data API answers it; ask "/jobs/:jobId" while it is absent. */
  [key: `jobs.state.${string}`]: { id: string; status: string; [field: string]: unknown }
  /** Percent. */
  [key: `knowledge.copy_progress.${string}`]: number
  [key: `knowledge.embedding_progress.${string}`]: number
  [key: `mcp.status.${string}`]: {
    state: 'connecting' | 'connected' | 'disabled' | 'error'
    lastCheckedAt: number
    lastError?: string
  }
  /** Disabled tools included; absent when the server was never asked. */
  [key: `mcp.tools.${string}`]: McpCatalogTool[]
  /** By command: what became of the shortcuts that work everywhere in the system. */
  'shortcut.global_states': Record<string, GlobalShortcutState>
  [key: `topic.api_retry.${string}`]: ApiRetry
  [key: `topic.stream.last_seen_completion.${string}`]: number
  /** By topic id, or "agent-session:" and the session id. */
  [key: `topic.stream.statuses.${string}`]: StreamStatus
  /** By what was read or written there; only windows know what a place is. */
  [key: `ui.last_place.${string}`]: object
  /** The main window hangs, or its page has crashed: the next one doesn't begin with what was shown there. */
  'ui.tabs.has_failed': boolean
}

export type SharedCacheKey = keyof SharedCacheSchema

/** A service was busy or failed, and will be asked again. */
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
  /** When this computer has stored its newest backup there; null without any, absent until the target was asked. */
  lastTime?: number | null
  /** Why the latest attempt has failed; "cleanup_failed" when only older backups could not be removed. */
  failure?: string
  /** One of the `backupErrorCodes`, when the failure has one. */
  failureCode?: string
}

export interface GlobalShortcutState {
  /** "refused": another program has the keys, or the person said no. "unsupported": this system has none. */
  state: 'active' | 'refused' | 'unsupported'
  /** Where the desktop lets the person choose the keys: what it calls them. */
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
