import { z } from 'zod'

import { AgentSessionWorkspaceSourceSchema } from '../data/agent/workspaceSource'
import type { AgentTask } from '../data/agentTask'
import { TriggerSchema } from '../data/job'
import { defineRoute } from './define'

const AgentTaskFormSchema = z.strictObject({
  name: z.string(),
  prompt: z.string(),
  trigger: TriggerSchema,
  workspace: AgentSessionWorkspaceSourceSchema,
  /** Time limit of one run. Null: none. Absent: two minutes. */
  timeoutMinutes: z.number().positive().nullish(),
  channelIds: z.array(z.string()).optional(),
  /** Whether all runs continue the same session. */
  reuseSession: z.boolean().optional(),
})
export type AgentTaskForm = z.infer<typeof AgentTaskFormSchema>

const AgentTaskPatchSchema = AgentTaskFormSchema.partial()
export type AgentTaskPatch = z.infer<typeof AgentTaskPatchSchema>

const TaskSchema = z.strictObject({ agentId: z.string().min(1), taskId: z.string().min(1) })
const task = z.custom<AgentTask | null>()

/** Changes to the tasks of agents; the data API reads them. Null and false mean that the agent has no such task. */
export const agentTaskRoutes = {
  'ai.agent.task.create': defineRoute({
    input: AgentTaskFormSchema.extend({ agentId: z.string().min(1) }),
    output: z.custom<AgentTask>(),
  }),
  'ai.agent.task.update': defineRoute({
    input: TaskSchema.extend({ patch: AgentTaskPatchSchema }),
    output: task,
  }),
  'ai.agent.task.pause': defineRoute({ input: TaskSchema, output: task }),
  'ai.agent.task.resume': defineRoute({ input: TaskSchema, output: task }),
  'ai.agent.task.run': defineRoute({ input: TaskSchema, output: z.boolean() }),
  'ai.agent.task.delete': defineRoute({ input: TaskSchema, output: z.boolean() }),
}
