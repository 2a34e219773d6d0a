import {
  AGENT_TASK_TYPE,
  type AgentTask,
  type AgentTaskLog,
  readTaskSessionReuse,
} from '@shared/data/agentTask'
import {
  JOB_ERROR_CODES,
  type JobError,
  type JobScheduleSnapshot,
  type JobSnapshot,
  normalizeAgentTaskTemplate,
} from '@shared/data/job'
import { count, eq } from 'drizzle-orm'

import { t } from '../../core/i18n'
import { notifyDataApiDataChange } from '../api/dataChange'
import { applicationDatabase, type DataSource, isOneOf } from '../db/dataSource'
import { nullsToUndefined } from '../db/rows'
import { agentChannelTaskTable, jobTable } from '../db/schema'
import { jobScheduleService } from '../job/JobScheduleService'
import { jobService } from '../job/JobService'
import { registerDataService } from '../registry'

/** The tasks of agents as pages read them. A task is a schedule of the job queue, its runs are jobs. */
export class AgentTaskService {
  constructor(private readonly database: DataSource = applicationDatabase) {}

  /** Nothing also for a task of another agent. */
  getTask(agentId: string, taskId: string): AgentTask | undefined {
    const task = this.findById(taskId)
    return task?.agentId === agentId ? task : undefined
  }

  findById(taskId: string): AgentTask | undefined {
    const schedule = jobScheduleService.getById(taskId)
    return schedule?.type === AGENT_TASK_TYPE ? this.toTasks([schedule])[0] : undefined
  }

  /** Newest first. */
  listTasks({ agentId, page = 1, limit }: { agentId?: string; page?: number; limit: number }): {
    items: AgentTask[]
    total: number
    page: number
  } {
    const tasks = this.toTasks(jobScheduleService.listAll({ type: AGENT_TASK_TYPE }).reverse()).filter(
      (task) => agentId === undefined || task.agentId === agentId,
    )
    return { items: tasks.slice((page - 1) * limit, page * limit), total: tasks.length, page }
  }

  /** Newest first. */
  listLogs(
    agentId: string,
    taskId: string,
    { limit }: { limit: number },
  ): { items: AgentTaskLog[]; total: number } {
    if (!this.getTask(agentId, taskId)) return { items: [], total: 0 }
    const runs = jobService.list({ scheduleId: taskId, limit })
    const { total } = this.database
      .getDb()
      .select({ total: count() })
      .from(jobTable)
      .where(eq(jobTable.scheduleId, taskId))
      .get()!
    return { items: runs.map((run) => toLog(run, taskId)), total }
  }

  /** After a change of the tasks, of their channels or of their runs. */
  notifyReadModelChange(taskIds: string[]): void {
    notifyDataApiDataChange([
      { endpoint: '/agent-tasks' },
      { endpoint: '/agent-tasks/:taskId', entityIds: taskIds },
      ...taskIds.map((taskId) => ({
        endpoint: '/agents/:agentId/tasks/:taskId/logs' as const,
        params: { taskId },
      })),
    ])
  }

  private toTasks(schedules: JobScheduleSnapshot[]): AgentTask[] {
    const ids = schedules.map((schedule) => schedule.id)
    const subscriptions = this.database
      .getDb()
      .select()
      .from(agentChannelTaskTable)
      .where(isOneOf(agentChannelTaskTable.taskId, ids))
      .all()
    return schedules.flatMap((schedule) => {
      const template = normalizeAgentTaskTemplate(schedule.jobInputTemplate)
      if (!template) return []
      const { id, name, trigger, enabled, nextRun, lastRun, metadata, createdAt, updatedAt } = schedule
      return {
        id,
        name: name ?? '',
        ...template,
        trigger,
        // One that runs no more must not look as if it did.
        enabled: enabled && !jobScheduleService.isSpent(schedule),
        reuseSession: readTaskSessionReuse(metadata).enabled,
        channelIds: subscriptions.filter(({ taskId }) => taskId === id).map(({ channelId }) => channelId),
        ...nullsToUndefined({ nextRun, lastRun }),
        createdAt,
        updatedAt,
      }
    })
  }
}

export const agentTaskService = new AgentTaskService()
registerDataService('AgentTaskService', agentTaskService)

function toLog(
  { id, status, startedAt, finishedAt, output, error, metadata: { sessionId, hasRefusedCalls } }: JobSnapshot,
  taskId: string,
): AgentTaskLog {
  return {
    id,
    taskId,
    status,
    startedAt,
    finishedAt,
    durationMs: startedAt && finishedAt ? Date.parse(finishedAt) - Date.parse(startedAt) : null,
    ...(typeof output === 'string' && { result: output }),
    ...(error && { error: isInterrupted(error) ? t('agent.task.interrupted') : error.message }),
    ...(typeof sessionId === 'string' && { sessionId }),
    ...(hasRefusedCalls === true && { hasRefusedCalls }),
  }
}

/** What jobs say of it is for the log. */
const isInterrupted = ({ code }: JobError): boolean => code === JOB_ERROR_CODES.INTERRUPTED
