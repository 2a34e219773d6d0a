import { agentTaskApi } from '@shared/data/api/agentTasks'
import { DataApiErrorFactory } from '@shared/data/api/errors'

import { implementApi } from '../api/implementApi'
import { agentTaskService } from './AgentTaskService'

export const agentTaskHandlers = implementApi(agentTaskApi, {
  '/agent-tasks': { GET: ({ query }) => agentTaskService.listTasks(query) },
  '/agent-tasks/:taskId': {
    GET: ({ params: { taskId } }) => {
      const task = agentTaskService.findById(taskId)
      if (!task) throw DataApiErrorFactory.notFound('Task', taskId)
      return task
    },
  },
  '/agents/:agentId/tasks/:taskId/logs': {
    GET: ({ params, query }) => agentTaskService.listLogs(params.agentId, params.taskId, query),
  },
})
