import { z } from 'zod'

/** Where a session works: in a folder of the user's, or in one that is made for this session alone. */
export const AgentSessionWorkspaceSourceSchema = z.discriminatedUnion('type', [
  z.strictObject({ type: z.literal('system') }),
  z.strictObject({ type: z.literal('user'), workspaceId: z.string().min(1) }),
])
export type AgentSessionWorkspaceSource = z.infer<typeof AgentSessionWorkspaceSourceSchema>
