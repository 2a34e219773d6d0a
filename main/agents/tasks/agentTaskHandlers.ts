import type { agentTaskRoutes } from '@shared/ipc/agentTask'
import type { HandlersOf } from '@shared/ipc/define'

import { application } from '../../core/application'

const tasks = () => application.get('AgentJobsService')

export const agentTaskHandlers: HandlersOf<typeof agentTaskRoutes> = {
  'ai.agent.task.create': ({ agentId, ...form }) => tasks().createTask(agentId, form),
  'ai.agent.task.update': ({ agentId, taskId, patch }) => tasks().updateTask(agentId, taskId, patch) ?? null,
  'ai.agent.task.pause': async ({ agentId, taskId }) => (await tasks().pauseTask(agentId, taskId)) ?? null,
  'ai.agent.task.resume': ({ agentId, taskId }) => tasks().resumeTask(agentId, taskId) ?? null,
  'ai.agent.task.run': ({ agentId, taskId }) => tasks().runTask(agentId, taskId),
  'ai.agent.task.delete': ({ agentId, taskId }) => tasks().deleteTask(agentId, taskId),
}
