import { z } from 'zod'

import { ReasoningEffortOptionSchema } from '../model/reasoning'

export const AssistantIdSchema = z.uuidv4()

/** Which MCP tools an assistant offers: none, those of all active servers, or those of its own list. */
const McpModeSchema = z.enum(['disabled', 'auto', 'manual'])
export type McpMode = z.infer<typeof McpModeSchema>
const DEFAULT_MCP_MODE: McpMode = 'manual'

const customParameter = <Type extends string, Value extends z.ZodType>(type: Type, value: Value) =>
  z.object({ name: z.string(), type: z.literal(type), value })

const CustomParameterSchema = z.discriminatedUnion('type', [
  customParameter('string', z.string()),
  customParameter('number', z.number()),
  customParameter('boolean', z.boolean()),
  customParameter('json', z.json()),
])
export type CustomParameter = z.infer<typeof CustomParameterSchema>

/** Overrides the application's context preferences; a missing field keeps theirs. */
const ContextSettingsOverrideSchema = z.object({
  enabled: z.boolean().optional(),
  truncateThreshold: z.number().optional(),
  compress: z.object({ enabled: z.boolean().optional(), modelId: z.string().nullish() }).optional(),
})
export type ContextSettingsOverride = z.infer<typeof ContextSettingsOverrideSchema>

/** An `enable…` switch decides whether the value beside it is sent. */
export const AssistantSettingsSchema = z.object({
  temperature: z.number().min(0).max(2),
  enableTemperature: z.boolean(),
  topP: z.number().min(0).max(1),
  enableTopP: z.boolean(),
  maxTokens: z.int().positive(),
  enableMaxTokens: z.boolean(),
  streamOutput: z.boolean(),
  reasoning_effort: ReasoningEffortOptionSchema,
  mcpMode: McpModeSchema,
  maxToolCalls: z.int().positive(),
  enableMaxToolCalls: z.boolean(),
  enableWebSearch: z.boolean(),
  enableGenerateImage: z.boolean(),
  customParameters: z.array(CustomParameterSchema),
  contextSettings: ContextSettingsOverrideSchema.nullish(),
})
export type AssistantSettings = z.infer<typeof AssistantSettingsSchema>

export const DEFAULT_ASSISTANT_SETTINGS: AssistantSettings = {
  temperature: 1,
  enableTemperature: false,
  topP: 1,
  enableTopP: false,
  maxTokens: 4096,
  enableMaxTokens: false,
  streamOutput: true,
  reasoning_effort: 'default',
  mcpMode: DEFAULT_MCP_MODE,
  maxToolCalls: 100,
  enableMaxToolCalls: true,
  enableWebSearch: false,
  enableGenerateImage: false,
  customParameters: [],
}

/** A prompt with a model, settings, tools and knowledge bases; topics belong to assistants. */
export const AssistantSchema = z.strictObject({
  id: AssistantIdSchema,
  name: z.string().min(1),
  prompt: z.string(),
  emoji: z.string(),
  description: z.string(),
  settings: AssistantSettingsSchema,
  modelId: z.string().nullable(),
  /** The display name of the model. */
  modelName: z.string().nullable(),
  groupId: z.string().nullable(),
  orderKey: z.string(),
  mcpServerIds: z.array(z.string()),
  knowledgeBaseIds: z.array(z.string()),
  createdAt: z.iso.datetime(),
  updatedAt: z.iso.datetime(),
  /** Milliseconds since 1970. Only set when a deleted assistant was requested explicitly. */
  deletedAt: z.number().optional(),
})
export type Assistant = z.infer<typeof AssistantSchema>

/** The service validates the name, because it also creates assistants that don't pass through this schema. */
export const CreateAssistantSchema = z.strictObject({
  name: z.string(),
  prompt: z.string().optional(),
  emoji: z.string().optional(),
  description: z.string().optional(),
  settings: AssistantSettingsSchema.optional(),
  /** Absent: the default chat model. Null: none. */
  modelId: z
    .string()
    .transform((id) => id || null)
    .nullish(),
  groupId: z.string().nullish(),
  mcpServerIds: z.array(z.string()).optional(),
  knowledgeBaseIds: z.array(z.string()).optional(),
})
export type CreateAssistant = z.infer<typeof CreateAssistantSchema>

export const ImportAssistantSchema = CreateAssistantSchema.extend({
  /** Puts the assistant into the group of that name, and creates the group when there is none. */
  groupName: z.string().optional(),
})
export type ImportAssistant = z.infer<typeof ImportAssistantSchema>

/** Missing fields keep their values, also those within `settings`. */
export const UpdateAssistantSchema = CreateAssistantSchema.partial().extend({
  settings: AssistantSettingsSchema.partial().optional(),
})
export type UpdateAssistant = z.infer<typeof UpdateAssistantSchema>
