import { createHash } from 'node:crypto'
import { isDeepStrictEqual } from 'node:util'

import type { Agent, AgentSession } from '@shared/data/agent'
import { parseUniqueModelId, resolveInputWindow } from '@shared/data/model'
import { isSupportFastMode } from '@shared/data/provider'
import { isRecord } from '@shared/utils/isRecord'

import { resolveKnowledgeBaseScope } from '../../ai/requests/knowledgeScope'
import { getAppLanguage } from '../../core/i18n'
import { agentService } from '../../data/agent/AgentService'
import { agentSessionService } from '../../data/agent/AgentSessionService'
import { agentChannelService } from '../../data/channel/AgentChannelService'
import { mcpServerService } from '../../data/mcp/McpServerService'
import { modelService } from '../../data/model/ModelService'
import { providerService } from '../../data/provider/ProviderService'
import { getShellEnv } from '../../services/environment/shellEnvironment'
import { getProxyEnvironment } from '../../services/network/proxy/environment'
import type { TurnOptions } from '../session/Turn'
import { listSessionSkills } from '../skills/sessionSkills'
import { deriveRouteFacts } from './modelRoute'

/** Everything that the settings of a program were made from: whether it still fits is seen by comparing two of these. */
export interface ConnectionConfig {
  /** By name, as digests: there are keys among them. A program with others must be started anew. */
  facts: Record<string, string>
  /** A running program can be told of these. */
  live: { disabledTools: string[]; mcps: string[] }
}

/** Fails when there is nothing left that could be run: the session, its agent or its model is gone. */
export async function deriveConnectionConfig(
  sessionId: string,
  options: TurnOptions,
): Promise<ConnectionConfig> {
  const session = agentSessionService.getById(sessionId)
  const agent = getAgentOf(session)
  const { disabledTools = [], mcps } = agent
  const facts = { ...(await collectFacts(session, agent, options)), disabledTools: disabledTools.toSorted() }
  return {
    facts: Object.fromEntries(Object.entries(facts).map(([name, value]) => [name, digest(value)])),
    live: { disabledTools: disabledTools.toSorted(), mcps: mcps.toSorted() },
  }
}

export function getAgentOf({ agentId }: AgentSession): Agent {
  const agent = agentId === null ? null : agentService.getAgent(agentId)
  if (!agent) throw new Error('The agent of this session was deleted')
  return agent
}

async function collectFacts(session: AgentSession, agent: Agent, options: TurnOptions) {
  const { modelId, reasoningEffort, fastMode, knowledgeBaseIds } = options
  const { configuration = {} } = agent
  const names = parseUniqueModelId(modelId)
  const model = modelService.getByKey(names.providerId, names.modelId)
  const provider = providerService.getByProviderId(names.providerId)
  return {
    agentId: agent.id,
    modelId,
    contextWindow: resolveInputWindow(model),
    reasoningEffort,
    fastMode: fastMode && isSupportFastMode(provider, model),
    route: deriveRouteFacts(agent, modelId),
    cwd: session.workspace.path,
    language: getAppLanguage(),
    instructions: agent.instructions,
    builtinRole: configuration.builtin_role,
    bootstrapCompleted: configuration.bootstrap_completed,
    maxTurns: configuration.max_turns,
    envVars: configuration.env_vars,
    proxyEnvironment: getProxyEnvironment(await getShellEnv()),
    knowledgeBaseIds: resolveKnowledgeBaseScope(agent.knowledgeBaseIds, knowledgeBaseIds),
    mcp: deriveMcpDefinitionFacts(agent.mcps),
    skills: await listSessionSkills(agent, session.workspace.path),
    linkedChannelId: agentChannelService.findBySessionId(session.id)?.id,
  }
}

const deriveMcpDefinitionFacts = (ids: readonly string[]) =>
  ids.toSorted().map((mcpId) => {
    const server = mcpServerService.findByIdOrName(mcpId)
    if (!server) return { mcpId }
    const { id, name, type, command, args, baseUrl, env, headers } = server
    return { mcpId, id, name, type, command, args, baseUrl, env, headers }
  })

const digest = (value: unknown): string =>
  createHash('sha256')
    .update(JSON.stringify(value, sortMembers) ?? 'absent')
    .digest('hex')

const sortMembers = (_name: string, value: unknown): unknown =>
  isRecord(value) ? Object.fromEntries(Object.entries(value).toSorted(([a], [b]) => (a < b ? -1 : 1))) : value

/** The names of what is different now. */
export const getChangedRebuildFacts = (old: ConnectionConfig, fresh: ConnectionConfig): string[] =>
  Object.keys({ ...old.facts, ...fresh.facts })
    .filter((name) => old.facts[name] !== fresh.facts[name])
    .toSorted()

export const hasSameToolPolicy = (old: ConnectionConfig, fresh: ConnectionConfig): boolean =>
  isDeepStrictEqual(old.live, fresh.live)
