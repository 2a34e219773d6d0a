import { z } from 'zod'

import { type AgentSessionWorkspaceSource, AgentSessionWorkspaceSourceSchema } from '../agent/workspaceSource'
import { type ChannelConfig, type ChannelType, ChannelTypeSchema } from './platforms'

export * from './platforms'

/** One bot on a chat platform, through which an agent answers. */
export interface AgentChannel {
  id: string
  type: ChannelType
  name: string
  /** Null when the agent was deleted; such a channel is never connected. */
  agentId: string | null
  /** The session in which the channel's chats continue. */
  sessionId: string | null
  workspace: AgentSessionWorkspaceSource
  config: ChannelConfig
  isActive: boolean
  activeChatIds: string[]
  /** Null: the agent's own permission mode. */
  permissionMode: string | null
  createdAt: string
  updatedAt: string
}

const fields = {
  name: z.string().trim().min(1),
  agentId: z.string().nullable(),
  sessionId: z.string().nullable(),
  workspace: AgentSessionWorkspaceSourceSchema,
  /** Validated by the service, which knows the type of the channel. */
  config: z.record(z.string(), z.unknown()),
  isActive: z.boolean(),
  activeChatIds: z.array(z.string()),
  permissionMode: z.string().nullable(),
}

export const UpdateAgentChannelSchema = z.strictObject(fields).partial()
export type UpdateAgentChannel = z.infer<typeof UpdateAgentChannelSchema>

export const CreateAgentChannelSchema = UpdateAgentChannelSchema.extend({
  type: ChannelTypeSchema,
  name: fields.name,
  config: fields.config,
})
export type CreateAgentChannel = z.infer<typeof CreateAgentChannelSchema>
