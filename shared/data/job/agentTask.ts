import { z } from 'zod'

import { AgentSessionWorkspaceSourceSchema } from '../agent/workspaceSource'

const AgentTaskTemplateSchema = z.object({
  agentId: z.string(),
  prompt: z.string(),
  timeoutMinutes: z.number().catch(2),
  workspace: AgentSessionWorkspaceSourceSchema.catch({ type: 'system' }),
})
export type AgentTaskTemplate = z.infer<typeof AgentTaskTemplateSchema>

/** The input template of a schedule of the type "agent.task", read for display; null: it is none. */
export function normalizeAgentTaskTemplate(template: unknown): AgentTaskTemplate | null {
  return AgentTaskTemplateSchema.safeParse(template).data ?? null
}
