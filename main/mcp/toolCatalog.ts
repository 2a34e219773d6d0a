import {
  buildFunctionCallToolName,
  FUNCTION_CALL_TOOL_NAME_MAX_LENGTH,
  hashServerName,
  toCamelCase,
  truncateToLength,
} from '@shared/ai/toolNames'
import type { McpCatalogTool, McpServerRecord } from '@shared/data/mcp'
import { z } from 'zod'

import { loggerService } from '../core/logger'

const logger = loggerService.withContext('McpCatalogService')

/** An object, whose description services want even where a server leaves it out. */
const MCP_TOOL_INPUT_SCHEMA = z.looseObject({
  type: z.literal('object').default('object'),
  properties: z.record(z.string(), z.unknown()).optional(),
  required: z.array(z.string()).optional(),
})
const MCP_TOOL_OUTPUT_SCHEMA = MCP_TOOL_INPUT_SCHEMA

const ToolSchema = z.looseObject({
  name: z.string().min(1),
  description: z.string().optional(),
  inputSchema: MCP_TOOL_INPUT_SCHEMA,
  outputSchema: MCP_TOOL_OUTPUT_SCHEMA.optional(),
})

/** A tool that models could not be told of is left out; the others stay. */
export function toCatalogTools(
  listed: readonly unknown[],
  server: McpServerRecord,
  allServers: readonly McpServerRecord[],
): McpCatalogTool[] {
  const taken = new Set<string>()
  const isNameShared = allServers.some((other) => isNamesake(other, server))
  return listed.flatMap((item) => {
    const tool = ToolSchema.safeParse(item)
    if (!tool.success) {
      logger.warn('Left out a tool that can not be described', {
        serverId: server.id,
        reason: tool.error.message,
      })
      return []
    }
    const plain = buildFunctionCallToolName(server.name, tool.data.name)
    const id = isNameShared || taken.has(plain) ? addSuffix(plain, server.id, tool.data.name) : plain
    taken.add(id)
    return { ...tool.data, id, serverId: server.id, serverName: server.name, type: 'mcp' as const }
  })
}

/**
 * "my server" and "my-server" would name their tools alike, and a model would call the wrong one. The older server keeps
 * the plain names, whichever answers first.
 */
function isNamesake(other: McpServerRecord, server: McpServerRecord): boolean {
  if (other.id === server.id || toCamelCase(other.name) !== toCamelCase(server.name)) return false
  const age = ({ createdAt = '', id }: McpServerRecord) => createdAt + id
  return age(other) < age(server)
}

function addSuffix(name: string, serverId: string, toolName: string): string {
  const suffix = `_${hashServerName(`${serverId}:${toolName}`)}`
  return truncateToLength(name, FUNCTION_CALL_TOOL_NAME_MAX_LENGTH - suffix.length) + suffix
}
