import { z } from 'zod'

import { isRecord } from '../../utils/isRecord'
import { type CreateMcpServer, CreateMcpServerSchema, McpServerTypeSchema } from './index'

/**
 * Configuration files in which other programs describe MCP servers:
 * `{ "mcpServers": { "fetch": { "command": "uvx" } } }`.
 */

/** Accepts numbers and booleans too, since some files write them without quotes. */
const text = z.union([z.string(), z.number(), z.boolean()]).transform(String)

const ServerConfigSchema = CreateMcpServerSchema.omit({
  // Fields that only this application sets.
  dxtPath: true,
  dxtVersion: true,
  installSource: true,
  isActive: true,
  isTrusted: true,
  trustedAt: true,
  installedAt: true,
  sortOrder: true,
})
  .extend({
    name: z.string().optional(),
    type: z.string().optional(),
    url: z.string().optional(),
    serverUrl: z.string().optional(),
    httpUrl: z.string().optional(),
    args: z.array(text).optional(),
    env: z.record(z.string(), text).optional(),
    headers: z.record(z.string(), text).optional(),
  })
  .strip()
  .transform(({ url, serverUrl, httpUrl, type, ...config }, context) => {
    const baseUrl = config.baseUrl ?? url ?? serverUrl ?? httpUrl
    const kind = McpServerTypeSchema.safeParse(readType(type, config.command, baseUrl))
    if (kind.success) return { ...config, type: kind.data, ...(baseUrl !== undefined && { baseUrl }) }
    context.addIssue({ code: 'custom', path: ['type'], message: `Unknown type: ${type}` })
    return z.NEVER
  })

export const McpConfigSchema = z.object({
  /** By the name that the file gives each server. */
  mcpServers: z.record(z.string(), ServerConfigSchema),
})

export const safeValidateMcpConfig = (value: unknown) => McpConfigSchema.safeParse(value)

function readType(type: string | undefined, command?: string, baseUrl?: string): string {
  if (!type) return baseUrl && !command ? getMcpServerType(baseUrl) : 'stdio'
  return type.includes('http') ? 'streamableHttp' : type
}

export const getMcpServerType = (url: string): 'streamableHttp' | 'sse' =>
  url.endsWith('/mcp') ? 'streamableHttp' : 'sse'

/** Converts a configuration file into servers that are ready to be stored, disabled at first. */
export const namedServers = (config: z.output<typeof McpConfigSchema>): CreateMcpServer[] =>
  Object.entries(config.mcpServers).map(([alias, server]) => ({ ...server, name: server.name || alias }))

/** Reads the servers in a link, which contains a configuration file, a list of servers or a single one. */
export function readLinkedServers(value: unknown): CreateMcpServer[] {
  const parse = (server: unknown, alias?: string) => {
    if (!isRecord(server)) throw new Error('MCP server config must be an object')
    const config = ServerConfigSchema.parse(server)
    return CreateMcpServerSchema.parse({ ...config, name: config.name || alias })
  }
  if (Array.isArray(value)) return value.map((server) => parse(server))
  if (!isRecord(value) || !('mcpServers' in value)) return [parse(value)]
  const { mcpServers } = value
  if (Array.isArray(mcpServers)) return mcpServers.map((server) => parse(server))
  if (!isRecord(mcpServers)) throw new Error('mcpServers must be an object')
  return Object.entries(mcpServers).map(([alias, server]) => parse(server, alias))
}
