import type { AgentSessionWorkspaceSource } from '@shared/data/agent'
import {
  AGENT_TASK_TYPE,
  type AgentTask,
  readTaskSessionReuse,
  writeTaskSessionReuse,
} from '@shared/data/agentTask'
import { triggersEqual } from '@shared/data/job'
import type { AgentTaskForm, AgentTaskPatch } from '@shared/ipc/agentTask'
import { isDeepStrictEqual } from 'node:util'

import { application } from '../../core/application'
import { BaseService, DependsOn, Injectable } from '../../core/lifecycle'
import { loggerService } from '../../core/logger'
import { agentService } from '../../data/agent/AgentService'
import { agentSessionService } from '../../data/agent/AgentSessionService'
import { agentTaskService } from '../../data/agent/AgentTaskService'
import { agentChannelService } from '../../data/channel/AgentChannelService'
import type { JobSchedulePatch } from '../../data/job/JobScheduleService'
import { jobScheduleService } from '../../data/job/JobScheduleService'
import { AgentHeartbeats } from './AgentHeartbeats'
import { agentTaskJobHandler } from './agentTaskJob'
import { type AgentTaskJobInput, readAgentTaskJobInputTemplate } from './taskInput'

const logger = loggerService.withContext('AgentJobsService')

export const DEFAULT_TIMEOUT_MINUTES = 2
const NO_TIMEOUT = 0

interface TaskSessionBinding {
  scheduleId: string
  reuseRevision: number
  sessionId: string
  agentId: string
  workspace: AgentSessionWorkspaceSource
}

/** What agents do by themselves, when its time has come. A task is a schedule of the job queue, each run a job. */
@Injectable('AgentJobsService')
@DependsOn(['JobManager', 'DbService'])
export class AgentJobsService extends BaseService {
  private readonly jobs = application.get('JobManager')
  private readonly database = application.get('DbService')

  protected override onInit(): void {
    this.jobs.registerHandler(AGENT_TASK_TYPE, agentTaskJobHandler)
    this.registerDisposable(agentService.onAgentDeleted(({ agentId }) => void this.deleteTasksOf(agentId)))
  }

  protected override onAllReady(): void {
    const heartbeats = new AgentHeartbeats()
    this.registerDisposable(heartbeats)
    this.registerDisposable(agentService.onAgentCreated(({ agent }) => heartbeats.follow(agent)))
    this.registerDisposable(agentService.onAgentUpdated(({ agent }) => heartbeats.follow(agent)))
    this.registerDisposable(agentService.onAgentDeleted(({ agentId }) => heartbeats.forget(agentId)))
  }

  /** With a chat, that one alone hears of its runs, and not all of its channel. */
  createTask(agentId: string, form: AgentTaskForm, chatId?: string): AgentTask {
    const { name, prompt, trigger, workspace, channelIds, reuseSession = false } = form
    this.assertAgentExists(agentId)
    this.assertChannelsBelongToAgent(agentId, channelIds)
    const timeoutMinutes = toStoredTimeout(form.timeoutMinutes) ?? DEFAULT_TIMEOUT_MINUTES
    const template: AgentTaskJobInput = {
      agentId,
      prompt,
      timeoutMinutes,
      workspace,
      reuseRevision: 0,
      ...(chatId && { chatId }),
    }
    const { id } = this.database.withWriteTx((tx) => {
      const schedule = this.jobs.registerJobScheduleTx(tx, {
        type: AGENT_TASK_TYPE,
        name: findFreeName(name),
        trigger,
        jobInputTemplate: template,
        // What was missed while the program wasn't running is not made up for.
        catchUpPolicy: { kind: 'skip-missed' },
        metadata: writeTaskSessionReuse({}, { enabled: reuseSession, revision: 0 }),
      })
      if (channelIds) agentChannelService.replaceTaskSubscriptionsTx(tx, schedule.id, channelIds)
      return schedule
    })
    this.jobs.syncJobScheduleTimerById(id)
    const task = agentTaskService.getTask(agentId, id)
    if (!task) throw new Error(`Task ${id} disappeared after create`)
    this.announce('Task created', agentId, id)
    return task
  }

  /** The only chat that hears of the task. */
  findChatId = (taskId: string): string | undefined =>
    readAgentTaskJobInputTemplate(jobScheduleService.getById(taskId)?.jobInputTemplate)?.chatId

  updateTask(agentId: string, taskId: string, patch: AgentTaskPatch): AgentTask | undefined {
    const task = agentTaskService.getTask(agentId, taskId)
    if (!task) return undefined
    this.assertChannelsBelongToAgent(agentId, patch.channelIds)
    const { name, trigger, workspace = task.workspace, prompt = task.prompt, channelIds } = patch
    const { reuseSession = task.reuseSession } = patch
    const timeoutMinutes = toStoredTimeout(patch.timeoutMinutes) ?? task.timeoutMinutes
    const isNewPlace = !isDeepStrictEqual(workspace, task.workspace)
    const isNewTrigger = trigger !== undefined && !triggersEqual(trigger, task.trigger)
    // Who gives a task whose only time is over another one wants it to run.
    const isPlannedAnew = isNewTrigger && task.trigger.kind === 'once' && task.trigger.at <= Date.now()
    // Where all runs go on in one session, another place asks for another session.
    const isNewReuse = reuseSession !== task.reuseSession || (reuseSession && isNewPlace)
    this.database.withWriteTx((tx) => {
      const { metadata = {}, jobInputTemplate } = jobScheduleService.getByIdTx(tx, taskId) ?? {}
      const isToldElsewhere = channelIds && !isDeepStrictEqual(new Set(channelIds), new Set(task.channelIds))
      const chatId = isToldElsewhere ? undefined : readAgentTaskJobInputTemplate(jobInputTemplate)?.chatId
      const revision = readTaskSessionReuse(metadata).revision + (isNewReuse ? 1 : 0)
      const template: AgentTaskJobInput = {
        agentId,
        prompt,
        timeoutMinutes,
        workspace,
        reuseRevision: revision,
        ...(chatId && { chatId }),
      }
      const changes: JobSchedulePatch = {
        ...(name !== undefined && { name: findFreeName(name, taskId) }),
        ...(isNewTrigger && { trigger }),
        ...(isPlannedAnew && { enabled: true }),
        ...(isNewReuse && {
          metadata: writeTaskSessionReuse(metadata, { enabled: reuseSession, revision }),
        }),
        jobInputTemplate: template,
      }
      if (isNewReuse) agentSessionService.clearTaskScheduleTx(tx, taskId)
      this.jobs.updateJobScheduleTx(tx, taskId, changes)
      if (channelIds) agentChannelService.replaceTaskSubscriptionsTx(tx, taskId, channelIds)
    })
    if (isNewTrigger) this.jobs.syncJobScheduleTimerById(taskId)
    this.announce('Task updated', agentId, taskId)
    return agentTaskService.getTask(agentId, taskId)
  }

  async pauseTask(agentId: string, taskId: string): Promise<AgentTask | undefined> {
    const task = agentTaskService.getTask(agentId, taskId)
    if (!task?.enabled) return task
    await this.jobs.pauseJobScheduleById(taskId)
    this.announce('Task paused', agentId, taskId)
    return agentTaskService.getTask(agentId, taskId)
  }

  resumeTask(agentId: string, taskId: string): AgentTask | undefined {
    const task = agentTaskService.getTask(agentId, taskId)
    if (!task || task.enabled) return task
    this.jobs.resumeJobScheduleById(taskId)
    this.announce('Task resumed', agentId, taskId)
    return agentTaskService.getTask(agentId, taskId)
  }

  async deleteTask(agentId: string, taskId: string): Promise<boolean> {
    if (!agentTaskService.getTask(agentId, taskId)) return false
    // What is at work goes on: the agent itself may delete a task that is done.
    const waiting = this.jobs.list({ scheduleId: taskId, status: ['pending', 'delayed'] })
    await Promise.all(waiting.map(({ id }) => this.jobs.cancel(id, 'The task was deleted')))
    const isDeleted = await this.jobs.unregisterJobScheduleById(taskId)
    if (isDeleted) this.announce('Task deleted', agentId, taskId)
    return isDeleted
  }

  /** Now, besides its schedule. */
  async runTask(agentId: string, taskId: string): Promise<boolean> {
    if (!agentTaskService.getTask(agentId, taskId)) return false
    return this.jobs.triggerJobScheduleNowById(taskId)
  }

  /** Lets the next runs go on in the session; refused when the task was changed since the run began. */
  bindTaskSessionReuse({
    scheduleId,
    reuseRevision,
    sessionId,
    agentId,
    workspace,
  }: TaskSessionBinding): boolean {
    const isBound = this.database.withWriteTx((tx) => {
      const schedule = jobScheduleService.getByIdTx(tx, scheduleId)
      const template = readAgentTaskJobInputTemplate(schedule?.jobInputTemplate)
      if (schedule?.type !== AGENT_TASK_TYPE || template?.agentId !== agentId) return false
      const { enabled, revision } = readTaskSessionReuse(schedule.metadata)
      const isCurrent = revision === reuseRevision && template.reuseRevision === reuseRevision
      if (!enabled || !isCurrent || !isDeepStrictEqual(template.workspace, workspace)) return false
      return agentSessionService.bindTaskScheduleTx(tx, {
        sessionId,
        taskScheduleId: scheduleId,
        expectedAgentId: agentId,
      })
    })
    if (isBound) agentTaskService.notifyReadModelChange([scheduleId])
    return isBound
  }

  assertAgentExists(agentId: string): void {
    if (!agentService.getAgent(agentId)) throw new Error(`Agent not found: ${agentId}`)
  }

  assertChannelsBelongToAgent(agentId: string, channelIds: readonly string[] = []): void {
    const stranger = channelIds.find((id) => agentChannelService.getChannel(id)?.agentId !== agentId)
    if (stranger !== undefined) throw new Error(`Channel not found: ${stranger}`)
  }

  private async deleteTasksOf(agentId: string): Promise<void> {
    for (const { id, jobInputTemplate } of jobScheduleService.listAll({ type: AGENT_TASK_TYPE })) {
      if (readAgentTaskJobInputTemplate(jobInputTemplate)?.agentId !== agentId) continue
      await this.jobs.unregisterJobScheduleById(id)
      this.announce('Task deleted with its agent', agentId, id)
    }
  }

  private announce(what: string, agentId: string, taskId: string): void {
    logger.info(what, { taskId, agentId })
    agentTaskService.notifyReadModelChange([taskId])
  }
}

/** Schedules are found by their names, also by those of other agents' tasks. */
function findFreeName(wanted: string, ownId?: string): string {
  const others = jobScheduleService.listAll({ type: AGENT_TASK_TYPE }).filter(({ id }) => id !== ownId)
  const taken = new Set(others.map(({ name }) => name))
  let name = wanted
  for (let number = 2; taken.has(name); number += 1) name = `${wanted} (${number})`
  return name
}

/** Nothing when nothing was said about it. */
const toStoredTimeout = (minutes: number | null | undefined): number | undefined =>
  minutes === null ? NO_TIMEOUT : minutes
