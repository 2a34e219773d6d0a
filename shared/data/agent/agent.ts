import { z } from 'zod'

import { type AgentConfiguration, AgentConfigurationSchema } from './configuration'

/** An agent: instructions and a model, with all that it may use. Conversations with it are its sessions. */
export interface Agent {
  id: string
  /** The program that runs it, such as "claude-code". */
  type: string
  name: string
  description?: string
  instructions: string
  /** Unique model id, as are `planModel` and `smallModel`. */
  model: string | null
  /** Null also when the model no longer exists. */
  modelName: string | null
  planModel?: string
  smallModel?: string
  disabledTools?: string[]
  configuration?: AgentConfiguration
  /** The ids of its MCP servers. */
  mcps: string[]
  knowledgeBaseIds: string[]
  orderKey: string
  createdAt: string
  updatedAt: string
}

const texts = z.array(z.string())
const modelId = z.string().min(1).nullish()

const fields = {
  description: z.string().nullish(),
  model: modelId,
  planModel: modelId,
  smallModel: modelId,
  disabledTools: texts.nullish(),
  configuration: AgentConfigurationSchema.optional(),
  mcps: texts.optional(),
  knowledgeBaseIds: texts.optional(),
}

export const CreateAgentSchema = z.strictObject({
  ...fields,
  type: z.string().min(1),
  /** An empty name and empty instructions are replaced by the defaults. */
  name: z.string().optional(),
  instructions: z.string().optional(),
  /** Skills of the library that are enabled from the start. */
  skillIds: texts.optional(),
})
export type CreateAgent = z.infer<typeof CreateAgentSchema>

/** A field that is present without a value is cleared. The members of `configuration` are changed one by one. */
export const UpdateAgentSchema = z.strictObject({
  ...fields,
  name: z.string().min(1).optional(),
  instructions: z.string().optional(),
  skillUpdates: z.array(z.strictObject({ skillId: z.string(), isEnabled: z.boolean() })).optional(),
})
export type UpdateAgent = z.infer<typeof UpdateAgentSchema>
