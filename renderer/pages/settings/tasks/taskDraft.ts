import type { AgentSessionWorkspaceSource } from '@shared/data/agent'
import type { AgentTask } from '@shared/data/agentTask'
import { type Trigger, triggersEqual } from '@shared/data/job'
import type { AgentTaskForm, AgentTaskPatch } from '@shared/ipc/agentTask'

import { keepHiddenFields, type Schedule, triggerToSchedule } from './schedule'

export const NO_FOLDER = 'system'

export interface TaskDraft {
  agentId: string
  name: string
  prompt: string
  schedule: Schedule
  /** Empty: none. */
  timeout: string
  workspaceId: string
  reuseSession: boolean
  channelIds: string[]
}

export const draftOf = (task: AgentTask): TaskDraft => ({
  agentId: task.agentId,
  name: task.name,
  prompt: task.prompt,
  schedule: triggerToSchedule(task.trigger),
  timeout: task.timeoutMinutes > 0 ? String(task.timeoutMinutes) : '',
  workspaceId: task.workspace.type === 'user' ? task.workspace.workspaceId : NO_FOLDER,
  reuseSession: task.reuseSession,
  channelIds: task.channelIds,
})

export function formOf(draft: TaskDraft, trigger: Trigger): AgentTaskForm {
  const { name, prompt, timeout, workspaceId, reuseSession, channelIds } = draft
  const workspace: AgentSessionWorkspaceSource =
    workspaceId === NO_FOLDER ? { type: 'system' } : { type: 'user', workspaceId }
  return {
    name: name.trim(),
    prompt: prompt.trim(),
    trigger,
    workspace,
    timeoutMinutes: timeout.trim() ? Number(timeout) : null,
    reuseSession,
    channelIds,
  }
}

/** Only what was changed: the rest stays as it is stored, also what the form can't show exactly. */
export function patchOf(task: AgentTask, draft: TaskDraft, trigger: Trigger): AgentTaskPatch {
  const old = draftOf(task)
  const next = formOf(draft, keepHiddenFields(trigger, task.trigger))
  const differs = (field: keyof TaskDraft) => JSON.stringify(draft[field]) !== JSON.stringify(old[field])
  return {
    ...(differs('name') && { name: next.name }),
    ...(differs('prompt') && { prompt: next.prompt }),
    ...(differs('schedule') && !triggersEqual(next.trigger, task.trigger) && { trigger: next.trigger }),
    ...(differs('timeout') && { timeoutMinutes: next.timeoutMinutes }),
    ...(differs('workspaceId') && { workspace: next.workspace }),
    ...(differs('reuseSession') && { reuseSession: next.reuseSession }),
    ...(differs('channelIds') && { channelIds: next.channelIds }),
  }
}
