import { z } from 'zod'

import type { AgentTask, AgentTaskLog } from '../agentTask'
import { answer, type ApiTable } from './define'

const limit = z.int().positive().max(100).default(50)

/** Tasks are changed through typed routes, since their timers change with them. */
export const agentTaskApi = {
  '/agent-tasks': {
    GET: {
      query: z.object({ agentId: z.string().optional(), page: z.int().positive().default(1), limit }),
      response: answer<{ items: AgentTask[]; total: number; page: number }>(),
    },
  },
  '/agent-tasks/:taskId': { GET: { response: answer<AgentTask>() } },
  '/agents/:agentId/tasks/:taskId/logs': {
    GET: { query: z.object({ limit }), response: answer<{ items: AgentTaskLog[]; total: number }>() },
  },
} satisfies ApiTable
