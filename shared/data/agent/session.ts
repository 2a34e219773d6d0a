import { z } from 'zod'

import type { AgentWorkspace } from './workspace'
import { AgentSessionWorkspaceSourceSchema } from './workspaceSource'

/** One conversation with an agent. */
export interface AgentSession {
  id: string
  /** Null when the agent was deleted: such a session can be read but not go on. */
  agentId: string | null
  /** Empty until it is named. */
  name: string
  /** True once a person chose the name; such a session is not named automatically any more. */
  isNameManuallyEdited: boolean
  description?: string
  workspaceId: string
  workspace: AgentWorkspace
  traceId?: string
  orderKey: string
  createdAt: string
  updatedAt: string
}

export const CreateAgentSessionSchema = z.strictObject({
  agentId: z.string(),
  name: z.string(),
  description: z.string().optional(),
  workspace: AgentSessionWorkspaceSourceSchema,
})
export type CreateAgentSession = z.infer<typeof CreateAgentSessionSchema>

export const UpdateAgentSessionSchema = z.strictObject({
  name: z.string().optional(),
  isNameManuallyEdited: z.boolean().optional(),
  description: z.string().optional(),
  agentId: z.string().optional(),
})
export type UpdateAgentSession = z.infer<typeof UpdateAgentSessionSchema>
