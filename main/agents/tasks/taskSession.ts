import type { AgentSession } from '@shared/data/agent'
import { readTaskSessionReuse } from '@shared/data/agentTask'

import { application } from '../../core/application'
import { getDateLocale } from '../../core/i18n'
import { loggerService } from '../../core/logger'
import { agentSessionService } from '../../data/agent/AgentSessionService'
import { agentWorkspaceService } from '../../data/agent/AgentWorkspaceService'
import { jobScheduleService } from '../../data/job/JobScheduleService'
import type { AgentTaskJobInput } from './taskInput'

const logger = loggerService.withContext('AgentJobsService')

/** The session in which a task goes on, or a new one. */
export function resolveTaskSession(
  { agentId, workspace, reuseRevision }: AgentTaskJobInput,
  scheduleId: string | undefined,
): AgentSession {
  const schedule = scheduleId === undefined ? null : jobScheduleService.getById(scheduleId)
  const isReused = schedule !== null && readTaskSessionReuse(schedule.metadata).enabled
  const known = isReused ? loadReusableSession(schedule.id, agentId) : null
  if (known) return known
  if (workspace.type === 'user') assertFolderIsKnown(workspace.workspaceId)
  // Each run makes another one, and they must be told apart, also in a list that has no room for their ends.
  const name = schedule && !isReused ? `${formatNow()} · ${schedule.name}` : (schedule?.name ?? '')
  const session = agentSessionService.create({ agentId, name, workspace })
  if (isReused) {
    logger.info('Reuse session unavailable — creating a new one', { scheduleId })
    const binding = { scheduleId: schedule.id, reuseRevision, sessionId: session.id, agentId, workspace }
    application.get('AgentJobsService').bindTaskSessionReuse(binding)
  }
  return session
}

const formatNow = (): string =>
  new Intl.DateTimeFormat(getDateLocale(), {
    month: 'short',
    day: 'numeric',
    hour: 'numeric',
    minute: '2-digit',
  }).format()

function assertFolderIsKnown(workspaceId: string): void {
  if (agentWorkspaceService.list().some(({ id }) => id === workspaceId)) return
  throw new Error('The folder of this task was deleted from the list of folders. Choose another one.')
}

function loadReusableSession(scheduleId: string, agentId: string): AgentSession | null {
  const session = agentSessionService.getByTaskScheduleId(scheduleId)
  if (!session || session.agentId === agentId) return session
  logger.warn('Reuse session belongs to another agent — rebinding', { scheduleId, sessionId: session.id })
  return null
}
