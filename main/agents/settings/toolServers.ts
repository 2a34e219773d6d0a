import type { McpSdkServerConfigWithInstance } from '@anthropic-ai/claude-agent-sdk'
import type { Server } from '@modelcontextprotocol/sdk/server/index.js'

import { loggerService } from '../../core/logger'
import { AGENT_SERVERS, ASSISTANT_SERVERS } from '../tools'
import type { SessionContext } from './SessionContext'

const logger = loggerService.withContext('ClaudeCodeSettingsBuilder')

/** The person's servers by their ids, then ours. Each program gets servers of its own: two can't share one. */
export async function buildMcpServers(
  context: SessionContext,
): Promise<Record<string, McpSdkServerConfigWithInstance>> {
  const { mcps, configuration = {} } = context.agent
  const servers: Record<string, McpSdkServerConfigWithInstance> = {}
  for (const id of mcps) {
    try {
      const { createMcpBridge } = await import('./mcpBridge')
      servers[id] = toConfig(id, createMcpBridge(id))
    } catch (error) {
      logger.error(`Failed to create MCP bridge for ${id}`, error)
    }
  }
  const own = { ...AGENT_SERVERS, ...(configuration.builtin_role === 'assistant' && ASSISTANT_SERVERS) }
  for (const [name, build] of Object.entries(own)) servers[name] = toConfig(name, await build(context))
  return servers
}

/** The SDK wants its own wrapper, and uses nothing but `connect`. */
const toConfig = (name: string, server: Server): McpSdkServerConfigWithInstance => ({
  type: 'sdk',
  name,
  instance: server as unknown as McpSdkServerConfigWithInstance['instance'],
})
