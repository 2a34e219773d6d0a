import { z } from 'zod'

import { ReasoningEffortOptionSchema } from '../model/reasoning'

/** Settings of an agent. The packages of built-in agents hold the same record, hence the names in snake case. */
export const AgentConfigurationSchema = z
  .object({
    /** Marks an agent that ships with the application, which alone may set it. */
    builtin_role: z.string(),
    /** An emoji. */
    avatar: z.string(),
    permission_mode: z.string(),
    /** How long its model thinks. */
    reasoning_effort: ReasoningEffortOptionSchema,
    /** Limit for one run. */
    max_turns: z.int().positive(),
    env_vars: z.record(z.string(), z.string()),
    heartbeat_enabled: z.boolean(),
    /** In minutes. */
    heartbeat_interval: z.number(),
    /** Whether the first conversation, in which the agent and its user get to know each other, is over. */
    bootstrap_completed: z.boolean(),
  })
  .partial()
export type AgentConfiguration = z.infer<typeof AgentConfigurationSchema>

/** Keeps the valid members of a configuration and names the invalid keys; "<root>" when it is no record at all. */
export function sanitizeAgentConfiguration(raw: unknown): {
  data?: AgentConfiguration
  invalidKeys: string[]
} {
  if (raw === null || raw === undefined) return { invalidKeys: [] }
  if (typeof raw !== 'object' || Array.isArray(raw)) return { invalidKeys: ['<root>'] }
  const checked = AgentConfigurationSchema.safeParse(raw)
  if (checked.success) return { data: checked.data, invalidKeys: [] }
  const invalidKeys = [...new Set(checked.error.issues.map((issue) => String(issue.path[0])))]
  const valid = Object.entries(raw).filter(([key]) => !invalidKeys.includes(key))
  return { data: AgentConfigurationSchema.parse(Object.fromEntries(valid)), invalidKeys }
}

/** Merges a patch into the stored configuration. A member without a value is removed; `builtin_role` never changes. */
export function applyAgentConfigurationPatch(
  stored: AgentConfiguration | null | undefined,
  patch: AgentConfiguration = {},
): AgentConfiguration {
  const { builtin_role: _, ...changes } = patch
  const merged = Object.entries({ ...stored, ...changes })
  return Object.fromEntries(merged.filter(([, value]) => value !== undefined))
}
