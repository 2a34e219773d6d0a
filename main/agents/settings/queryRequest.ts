import type { Options } from '@anthropic-ai/claude-agent-sdk'
import path from 'node:path'

import { resolveKnowledgeBaseScope } from '../../ai/requests/knowledgeScope'
import { application } from '../../core/application'
import { agentSessionService } from '../../data/agent/AgentSessionService'
import { buildChildEnvironment } from '../claudeCode/childEnvironment'
import type { ToolMetadata } from '../claudeCode/ClaudeCodeStreamAdapter'
import { type ConnectionConfig, deriveConnectionConfig, getAgentOf } from '../claudeCode/connectionConfig'
import {
  type ModelRoute,
  resolveClaudeCodeRuntimeRoute,
  resolveClaudeCodeThinkingOptions,
} from '../claudeCode/modelRoute'
import { readUsualOptions } from '../session/readUsualOptions'
import { readMode, senderOf } from '../session/sessionModes'
import type { TurnRequest } from '../session/Turn'
import { buildSessionSkills } from '../skills/sessionSkills'
import { resolveClaudeExecutablePath } from './executable'
import { buildProgramSettings } from './programSettings'
import { buildSystemPrompt } from '../prompt/systemPrompt'
import { buildToolPermissions } from './toolPermissions'
import { buildMcpServers } from './toolServers'

/** Everything with which the agent's program is started for a session. */
export interface QueryRequest {
  /** What the connection adds itself: how the program is started and ended, and which conversation it goes on with. */
  options: Omit<Options, 'abortController' | 'spawnClaudeCodeProcess' | 'resume' | 'permissionMode'>
  /** What the agent may do at first. */
  permissionMode: string
  /** What all of this was made from; with it the connection sees later whether the program still fits. */
  connectionConfig: ConnectionConfig
  usageCapture: ModelRoute['usageCapture']
  /** Changes with the keys of the service, and doesn't give them away. */
  credentialsFingerprint?: string
  /** The knowledge bases that may be searched. */
  knowledgeBaseIds: readonly string[]
  /** How the tools of MCP servers are shown, by the names under which the program calls them. */
  toolMetadata?: ToolMetadata
  /** The program is gone: its key and its tool servers go, too. */
  close(): void
}

/** Fails with what the person can do about it. */
export async function buildClaudeCodeQueryRequestForAgentSession(
  sessionId: string,
  request: TurnRequest,
): Promise<QueryRequest> {
  // Before everything else: what changes while the rest is read shows up as a difference.
  const { options: turn } = request
  const permissionMode = readMode(sessionId, senderOf(request))
  const connectionConfig = await deriveConnectionConfig(sessionId, turn)
  const session = agentSessionService.getById(sessionId)
  const agent = getAgentOf(session)
  const context = {
    session,
    agent,
    dataPath: path.join(application.getPath('feature.agents.data'), agent.id),
    knowledgeBaseIds: resolveKnowledgeBaseScope(agent.knowledgeBaseIds, turn.knowledgeBaseIds),
  }
  const route = await resolveClaudeCodeRuntimeRoute(sessionId, agent, turn.modelId)
  try {
    const { mcpServers, toolMetadata } = await buildMcpServers(context)
    return {
      toolMetadata,
      permissionMode,
      options: {
        model: route.modelIds.primary,
        cwd: session.workspace.path,
        pathToClaudeCodeExecutable: resolveClaudeExecutablePath(),
        env: await buildChildEnvironment(agent, route),
        systemPrompt: await buildSystemPrompt(context),
        mcpServers,
        ...(await buildToolPermissions(context, permissionMode)),
        ...resolveClaudeCodeThinkingOptions(turn.modelId, turn.reasoningEffort),
        ...(await buildSessionSkills(agent, session.workspace.path)),
        ...(agent.configuration?.max_turns && { maxTurns: agent.configuration.max_turns }),
        includePartialMessages: true,
        forwardSubagentText: true,
        // No file of the folder or of the person decides what the agent may do.
        settingSources: [],
        strictMcpConfig: true,
        // Nor does a skill, which could allow itself every command.
        managedSettings: { allowManagedHooksOnly: true, allowManagedPermissionRulesOnly: true },
        settingsDelivery: 'initialize',
        settings: buildProgramSettings(turn.modelId),
      },
      connectionConfig,
      usageCapture: route.usageCapture,
      credentialsFingerprint: route.credentials,
      knowledgeBaseIds: context.knowledgeBaseIds,
      close: route.close,
    }
  } catch (error) {
    route.close()
    throw error
  }
}

/** For a program that is started before anybody asks it something. Undefined where there is nobody to ask. */
export async function buildClaudeCodeWarmQueryRequestForAgentSession(
  sessionId: string,
): Promise<QueryRequest | undefined> {
  const usual = readUsualOptions(sessionId)
  return usual && buildClaudeCodeQueryRequestForAgentSession(sessionId, { options: usual, headless: false })
}
