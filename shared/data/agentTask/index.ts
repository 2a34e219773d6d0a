import type { AgentTaskTemplate, JobStatus, Trigger } from '../job'

/** Type of the schedules and jobs behind the tasks of agents. */
export const AGENT_TASK_TYPE = 'agent.task'

/** A prompt that an agent runs on its own, on a schedule. A timeout of 0 means no limit. */
export interface AgentTask extends AgentTaskTemplate {
  id: string
  name: string
  trigger: Trigger
  /** Whether all runs continue the same session. */
  reuseSession: boolean
  /** Channels to which the result is sent. */
  channelIds: string[]
  /** False while paused. */
  enabled: boolean
  nextRun?: string
  lastRun?: string
  createdAt: string
  updatedAt: string
}

/** One run of a task. */
export interface AgentTaskLog {
  id: string
  taskId: string
  status: JobStatus
  startedAt: string | null
  finishedAt: string | null
  durationMs: number | null
  result?: string
  error?: string
  /** Session in which the task ran. */
  sessionId?: string
  /** Whether tool calls were refused because nobody was there to approve them. */
  hasRefusedCalls?: boolean
}

// ---- the session that the runs of a task share --------------------------------------------------------

/** Whether the runs of a task share a session. The revision grows with every change that requires a new one. */
interface TaskSessionReuse {
  enabled: boolean
  revision: number
}

const SESSION_REUSE = 'sessionReuse'

/** Reads the record from the metadata of the task's schedule. */
export function readTaskSessionReuse(metadata: Record<string, unknown>): TaskSessionReuse {
  const { enabled, revision } = (metadata[SESSION_REUSE] ?? {}) as Record<string, unknown>
  return { enabled: enabled === true, revision: normalizeTaskSessionReuseRevision(revision) }
}

export const writeTaskSessionReuse = (
  metadata: Record<string, unknown>,
  reuse: TaskSessionReuse,
): Record<string, unknown> => ({ ...metadata, [SESSION_REUSE]: reuse })

export const normalizeTaskSessionReuseRevision = (revision: unknown): number =>
  Number.isSafeInteger(revision) && (revision as number) >= 0 ? (revision as number) : 0
