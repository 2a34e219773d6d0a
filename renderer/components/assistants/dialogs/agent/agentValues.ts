import type { Agent, AgentConfiguration, UpdateAgent } from '@shared/data/agent'

import { pickChanged } from '../pickChanged'

/** What can be edited of an agent. */
export interface AgentValues {
  name: string
  description: string
  model: string | null
  planModel: string | null
  smallModel: string | null
  instructions: string
  mcps: string[]
  disabledTools: string[]
  knowledgeBaseIds: string[]
  skillIds: string[]
  avatar: string
  permissionMode: string
  /** NAME=value, one a line. */
  envVars: string
  hasHeartbeat: boolean
  /** In minutes. */
  heartbeatInterval: number
}

const DEFAULT_INTERVAL = 30

export const valuesOfAgent = (agent: Agent, skillIds: string[]): AgentValues => {
  const configuration: AgentConfiguration = agent.configuration ?? {}
  const envVars: Record<string, string> = configuration.env_vars ?? {}
  return {
    name: agent.name,
    description: agent.description ?? '',
    model: agent.model,
    planModel: agent.planModel ?? null,
    smallModel: agent.smallModel ?? null,
    instructions: agent.instructions,
    mcps: agent.mcps,
    disabledTools: agent.disabledTools ?? [],
    knowledgeBaseIds: agent.knowledgeBaseIds,
    skillIds,
    avatar: configuration.avatar || '🤖',
    permissionMode: configuration.permission_mode || 'default',
    envVars: Object.entries(envVars)
      .map(([name, value]) => `${name}=${value}`)
      .join('\n'),
    // An agent without a word on it has none.
    hasHeartbeat: configuration.heartbeat_enabled === true,
    heartbeatInterval: configuration.heartbeat_interval || DEFAULT_INTERVAL,
  }
}

/** Only what differs, so that what others change meanwhile stays. A blank name doesn't count. */
export function diffAgent(stored: AgentValues, values: AgentValues): UpdateAgent | null {
  const changed = pickChanged(stored, { ...values, name: values.name.trim() || stored.name })
  const { skillIds, avatar, permissionMode, envVars, hasHeartbeat, heartbeatInterval, ...patch } = changed
  const configuration: AgentConfiguration = {
    ...(avatar !== undefined && { avatar }),
    ...(permissionMode !== undefined && { permission_mode: permissionMode }),
    ...(envVars !== undefined && { env_vars: parseEnvVars(envVars) }),
    ...(hasHeartbeat !== undefined && { heartbeat_enabled: hasHeartbeat }),
    ...(heartbeatInterval !== undefined && { heartbeat_interval: heartbeatInterval }),
  }
  const skillUpdates = skillIds && [
    ...skillIds
      .filter((id) => !stored.skillIds.includes(id))
      .map((skillId) => ({ skillId, isEnabled: true })),
    ...stored.skillIds
      .filter((id) => !skillIds.includes(id))
      .map((skillId) => ({ skillId, isEnabled: false })),
  ]
  const update: UpdateAgent = {
    ...patch,
    // Agents that another agent has made end after so many steps, which no page shows.
    ...(Object.keys(configuration).length > 0 && {
      configuration: { ...configuration, max_turns: undefined },
    }),
    ...(skillUpdates?.length && { skillUpdates }),
  }
  return Object.keys(update).length > 0 ? update : null
}

/** Lines without a name or without "=" are still being written. */
function parseEnvVars(text: string): Record<string, string> {
  const lines = text.split(/\r?\n/).flatMap((line) => {
    const at = line.indexOf('=')
    const name = line.slice(0, Math.max(at, 0)).trim()
    return name ? [[name, line.slice(at + 1)] as const] : []
  })
  return Object.fromEntries(lines)
}
