import { AgentSessionWorkspaceSourceSchema } from '@shared/data/agent'
import { normalizeTaskSessionReuseRevision } from '@shared/data/agentTask'
import { z } from 'zod'

/** What the job of a task is given. */
const AgentTaskJobInputSchema = z.object({
  agentId: z.string(),
  prompt: z.string().catch(''),
  /** Of one run; 0: as long as it takes. */
  timeoutMinutes: z.number().catch(2),
  workspace: AgentSessionWorkspaceSourceSchema,
  reuseRevision: z.unknown().transform(normalizeTaskSessionReuseRevision),
  /** The only chat that hears of the runs: what one person has planned is nothing for the others. */
  chatId: z.string().optional(),
})
export type AgentTaskJobInput = z.infer<typeof AgentTaskJobInputSchema>

export const readAgentTaskJobInputTemplate = (template: unknown): AgentTaskJobInput | undefined =>
  AgentTaskJobInputSchema.safeParse(template).data
