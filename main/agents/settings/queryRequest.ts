import type { Options } from '@anthropic-ai/claude-agent-sdk'
import path from 'node:path'

import { application } from '../../core/application'
import { agentService } from '../../data/agent/AgentService'
import { agentSessionService } from '../../data/agent/AgentSessionService'
import { buildChildEnvironment } from '../claudeCode/childEnvironment'
import { resolveClaudeCodeRuntimeRoute } from '../claudeCode/modelRoute'
import type { TurnOptions } from '../session/Turn'
import { resolveClaudeExecutablePath } from './executable'
import { buildToolPermissions } from './toolPermissions'
import { buildMcpServers } from './toolServers'
import { buildSystemPrompt } from './systemPrompt'

/** Everything with which the agent's program is started for a session. */
export interface QueryRequest {
  /** What the connection adds itself: how the program is started and ended, and which conversation it goes on with. */
  options: Omit<Options, 'abortController' | 'spawnClaudeCodeProcess' | 'resume'>
  /** The program is gone: its key and its tool servers go, too. */
  close(): void
}

/** Fails with what the person can do about it. */
export async function buildClaudeCodeQueryRequestForAgentSession(
  sessionId: string,
  { modelId }: TurnOptions,
): Promise<QueryRequest> {
  const session = agentSessionService.getById(sessionId)
  const agent = session.agentId === null ? null : agentService.getAgent(session.agentId)
  if (!agent) throw new Error('The agent of this session was deleted')
  const context = {
    session,
    agent,
    dataPath: path.join(application.getPath('feature.agents.data'), agent.id),
  }
  const route = await resolveClaudeCodeRuntimeRoute(sessionId, modelId)
  try {
    return {
      options: {
        model: route.model,
        cwd: session.workspace.path,
        pathToClaudeCodeExecutable: resolveClaudeExecutablePath(),
        env: await buildChildEnvironment(agent, route),
        systemPrompt: await buildSystemPrompt(context),
        mcpServers: await buildMcpServers(context),
        ...(await buildToolPermissions(context)),
        ...(agent.configuration?.max_turns && { maxTurns: agent.configuration.max_turns }),
        includePartialMessages: true,
        // No file of the folder or of the person decides what the agent may do.
        settingSources: [],
        strictMcpConfig: true,
        managedSettings: { allowManagedHooksOnly: true },
        settingsDelivery: 'initialize',
        settings: {
          cleanupPeriodDays: 36_500,
          skipWebFetchPreflight: true,
          useAutoModeDuringPlan: false,
          disableAutoMode: 'disable',
        },
      },
      close: route.close,
    }
  } catch (error) {
    route.close()
    throw error
  }
}
