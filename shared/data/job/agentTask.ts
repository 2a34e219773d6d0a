import { z } from 'zod'

import { AgentSessionWorkspaceSourceSchema } from '../agent/workspaceSource'

const AgentTaskTemplateSchema = z.object({
  agentId: z.string(),
  prompt: z.string(),
  timeoutMinutes: z.number().catch(2),
  workspace: AgentSessionWorkspaceSourceSchema.catch({ type: 'system' }),
})
export type AgentTaskTemplate = z.infer<typeof AgentTaskTemplateSchema>

/** Reads the input template of an "agent.task" schedule for display; null when it is invalid. */
export function normalizeAgentTaskTemplate(template: unknown): AgentTaskTemplate | null {
  return AgentTaskTemplateSchema.safeParse(template).data ?? null
}
