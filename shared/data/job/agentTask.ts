import { z } from 'zod'

const SYSTEM_WORKSPACE = { type: 'system' } as const

/** Where the session of a run works: in a new folder of its own, or in one of the user's. */
const WorkspaceSourceSchema = z.discriminatedUnion('type', [
  z.object({ type: z.literal('system') }),
  z.object({ type: z.literal('user'), workspaceId: z.string() }),
])

const AgentTaskTemplateSchema = z.object({
  agentId: z.string(),
  prompt: z.string(),
  timeoutMinutes: z.number().catch(2),
  workspace: WorkspaceSourceSchema.catch(SYSTEM_WORKSPACE),
})
export type AgentTaskTemplate = z.infer<typeof AgentTaskTemplateSchema>

/** The input template of a schedule of the type "agent.task", read for display; null: it is none. */
export function normalizeAgentTaskTemplate(template: unknown): AgentTaskTemplate | null {
  return AgentTaskTemplateSchema.safeParse(template).data ?? null
}
