import type { AgentTaskTemplate, JobStatus, Trigger } from '../job'

/** The type of the schedules and jobs behind the tasks of agents. */
export const AGENT_TASK_TYPE = 'agent.task'

/** A prompt that an agent runs on its own, on a schedule. A time-out of 0 is none. */
export interface AgentTask extends AgentTaskTemplate {
  id: string
  name: string
  trigger: Trigger
  /** Whether all runs go on in one session. */
  reuseSession: boolean
  /** The channels that are told the result. */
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
  /** Where it said all that. */
  sessionId?: string
  /** It wanted to do what nobody was there to allow. */
  hasRefusedCalls?: boolean
}

// ---- the session that the runs of a task share --------------------------------------------------------

/** The revision grows with every change that asks for a new session. */
interface TaskSessionReuse {
  enabled: boolean
  revision: number
}

const SESSION_REUSE = 'sessionReuse'

/** Stands in the metadata of the task's schedule. */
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
