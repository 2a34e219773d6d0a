import type { JobSnapshot } from '@shared/data/job'
import { hideInAddresses } from '@shared/utils/addressSecrets'
import { getErrorMessage } from '@shared/utils/errorMessage'

import { application } from '../../core/application'
import type { Disposable } from '../../core/lifecycle'
import { loggerService } from '../../core/logger'
import { agentTaskService } from '../../data/agent/AgentTaskService'
import { agentChannelService } from '../../data/channel/AgentChannelService'
import { jobScheduleService } from '../../data/job/JobScheduleService'
import { jobService } from '../../data/job/JobService'
import type { JobHandler, JobSettledEvent } from '../../services/jobs/jobHandler'
import { runInSession } from './runInSession'
import { readAgentTaskJobInputTemplate } from './taskInput'
import { resolveTaskSession } from './taskSession'

const logger = loggerService.withContext('AgentJobsService')

/** After so many failed runs in a row a task pauses itself. */
export const RECENT_TERMINAL_WINDOW = 3
/** Of all agents. */
const MOST_RUNS_AT_ONCE = 4

/** What a run remembers: a crash ends it in the same way, but leaves no word. */
const CUT_OFF_BY_QUIT = { isCutOffByQuit: true }
/** The run comes to its end all the same, and perhaps without what it was planned for. */
const HAS_REFUSED_CALLS = { hasRefusedCalls: true }

export const agentTaskJobHandler: JobHandler = {
  defaultConcurrency: MOST_RUNS_AT_ONCE,
  // The next run comes by itself, and each costs money.
  defaultRetryPolicy: { maxAttempts: 1 },
  async execute({ jobId, input, signal, patchMetadata }) {
    const task = readAgentTaskJobInputTemplate(input)
    if (!task) throw new Error('The task can not be read')
    signal.addEventListener('abort', () => application.isQuitting && void patchMetadata(CUT_OFF_BY_QUIT))
    const scheduleId = jobService.getById(jobId)?.scheduleId ?? undefined
    const run = makeRunSignal(signal, task.timeoutMinutes)
    const chats = findChats(scheduleId, task.chatId)
    let refusals: Disposable | undefined
    try {
      const session = resolveTaskSession(task, scheduleId)
      await patchMetadata({ sessionId: session.id })
      if (scheduleId) agentTaskService.notifyReadModelChange([scheduleId])
      refusals = application.get('AgentSessionRuntimeService').onDidRefuseUnattended((sessionId) => {
        if (sessionId === session.id) void patchMetadata(HAS_REFUSED_CALLS)
      })
      return await runInSession(session, task.prompt, run.signal, jobId, chats.followTurn())
    } catch (error) {
      chats.tellFailure(error)
      throw error
    } finally {
      refusals?.dispose()
      run.dispose()
    }
  },
  onSettled: pauseAfterFailures,
}

/** The chats that hear of the runs of a task. */
function findChats(scheduleId: string | undefined, chatId: string | undefined) {
  const startedAt = Date.now()
  const manager = application.getReady('ChannelManager')
  const channelIds = scheduleId ? agentChannelService.listByTaskId(scheduleId).map(({ id }) => id) : []
  return {
    followTurn: () => manager?.followTurn(channelIds, chatId) ?? [],
    tellFailure(error: unknown) {
      const name = (scheduleId && jobScheduleService.getById(scheduleId)?.name) || scheduleId || '(unknown)'
      const seconds = Math.round((Date.now() - startedAt) / 1000)
      const reason = application.isQuitting
        ? 'The application was closed while it ran'
        : hideInAddresses(getErrorMessage(error))
      const lines = [`[Task failed] ${name}`, `Duration: ${seconds}s`, `Error: ${reason}`]
      manager?.tellChannels(channelIds, lines.join('\n'), chatId)
    },
  }
}

/** Aborted by the job, or when the time is over. */
export function makeRunSignal(
  signal: AbortSignal,
  timeoutMinutes: number,
): { signal: AbortSignal; dispose(): void } {
  if (!(timeoutMinutes > 0)) return { signal, dispose: () => {} }
  const limit = new AbortController()
  const reason = new Error(`Task timed out after ${timeoutMinutes} minute(s)`)
  const timer = setTimeout(() => limit.abort(reason), timeoutMinutes * 60_000)
  return { signal: AbortSignal.any([signal, limit.signal]), dispose: () => clearTimeout(timer) }
}

/** By itself: somebody who often quits meanwhile wants the task all the same. */
const hasFailed = ({ status, metadata }: JobSnapshot): boolean =>
  status === 'failed' && !metadata.isCutOffByQuit

async function pauseAfterFailures({ scheduleId, status }: JobSettledEvent): Promise<void> {
  if (!scheduleId) return
  agentTaskService.notifyReadModelChange([scheduleId])
  if (status !== 'failed') return
  const recent = jobService.listRecentTerminalByScheduleId(scheduleId, RECENT_TERMINAL_WINDOW)
  if (recent.length < RECENT_TERMINAL_WINDOW || !recent.every(hasFailed)) return
  if (!jobScheduleService.getById(scheduleId)?.enabled) return
  logger.warn('Agent task schedule failed in last N terminal runs — pausing', {
    scheduleId,
    window: RECENT_TERMINAL_WINDOW,
  })
  try {
    await application.get('JobManager').pauseJobScheduleById(scheduleId)
    agentTaskService.notifyReadModelChange([scheduleId])
  } catch (error) {
    logger.error('Failed to pause schedule after consecutive failures', error)
  }
}
