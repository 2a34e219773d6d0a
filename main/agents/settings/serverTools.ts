import { buildFunctionCallToolName } from '@shared/ai/toolNames'
import type { Agent } from '@shared/data/agent'
import type { McpServerRecord } from '@shared/data/mcp'

import { application } from '../../core/application'
import { mcpServerService } from '../../data/mcp/McpServerService'

interface ServerTool {
  server: McpServerRecord
  /** As the server calls it. */
  name: string
  /** The other names under which settings may hold it, besides the one that the program uses. */
  aliases: string[]
}

/** How the agent's program calls a tool; servers are known to it by the keys under which they were handed over. */
export const toRuntimeToolName = (serverKey: string, toolName: string): string =>
  `mcp__${serverKey.replace(/[^\w-]/g, '_')}__${toolName.replace(/[^\w-]/g, '_')}`

/** The tool of one of the agent's MCP servers that the program means. */
export function findServerTool({ mcps }: Pick<Agent, 'mcps'>, runtimeName: string): ServerTool | undefined {
  const key = mcps.find((id) => runtimeName.startsWith(toRuntimeToolName(id, '')))
  const server = key === undefined ? undefined : mcpServerService.findByIdOrName(key)
  if (!key || !server) return undefined
  const tools = application.get('McpCatalogService').listTools(server.id, { includeDisabled: true })
  const tool = tools.find(({ name }) => toRuntimeToolName(key, name) === runtimeName)
  const name = tool?.name ?? runtimeName.slice(toRuntimeToolName(key, '').length)
  const aliases = [server.id, server.name].map((serverKey) => toRuntimeToolName(serverKey, name))
  return { server, name, aliases: [...aliases, tool?.id ?? buildFunctionCallToolName(server.name, name)] }
}
