import type { McpSdkServerConfigWithInstance } from '@anthropic-ai/claude-agent-sdk'
import type { Server } from '@modelcontextprotocol/sdk/server/index.js'

import { endsWithin } from '@shared/utils/endsWithin'

import { application } from '../../core/application'
import { loggerService } from '../../core/logger'
import { mcpServerService } from '../../data/mcp/McpServerService'
import type { ToolDescription } from '../claudeCode/AnswerWriter'
import { AGENT_SERVERS, ASSISTANT_SERVERS } from '../tools'
import type { SessionContext } from './SessionContext'

const logger = loggerService.withContext('ClaudeCodeSettingsBuilder')

/** So long a start waits for servers that have not said yet which tools they have. */
const MCP_WARM_TIMEOUT_MS = 100

/** The person's servers by their ids, then ours. Each program gets servers of its own: two can't share one. */
export async function buildMcpServers(context: SessionContext) {
  const { mcps, configuration = {} } = context.agent
  const mcpServers: Record<string, McpSdkServerConfigWithInstance> = {}
  const toolMetadata = new Map<string, ToolDescription>()
  if (mcps.length > 0) await endsWithin(warmAgentMcpToolCaches(mcps), MCP_WARM_TIMEOUT_MS)
  for (const id of mcps) {
    try {
      const { createMcpBridge } = await import('./mcpBridge')
      mcpServers[id] = toConfig(id, createMcpBridge(context.agent, id, toolMetadata))
    } catch (error) {
      logger.error(`Failed to create MCP bridge for ${id}`, error)
    }
  }
  const own = { ...AGENT_SERVERS, ...(configuration.builtin_role === 'assistant' && ASSISTANT_SERVERS) }
  for (const [name, build] of Object.entries(own)) mcpServers[name] = toConfig(name, await build(context))
  return { mcpServers, toolMetadata }
}

const warmAgentMcpToolCaches = (ids: readonly string[]): Promise<unknown> =>
  Promise.all(
    ids.map((id) => {
      const server = mcpServerService.findByIdOrName(id)
      return server && application.get('McpCatalogService').warmToolsCache(server.id)
    }),
  )

/** The SDK wants its own wrapper, and uses nothing but `connect`. */
const toConfig = (name: string, server: Server): McpSdkServerConfigWithInstance => ({
  type: 'sdk',
  name,
  instance: server as unknown as McpSdkServerConfigWithInstance['instance'],
})
