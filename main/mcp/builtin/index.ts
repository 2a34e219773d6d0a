import type { Server } from '@modelcontextprotocol/sdk/server/index.js'

import type { BuiltinMcpServerName } from '@shared/data/mcp/builtinServers'

import { loggerService } from '../../core/logger'

const logger = loggerService.withContext('McpFactory')

/** What the record of a server says about it. */
export interface BuiltinServerOptions {
  args: readonly string[]
  env: Readonly<Record<string, string | undefined>>
}

type BuildServer = (options: BuiltinServerOptions) => Server | Promise<Server>

/**
 * The servers that run in this process, by the names that their records bear. Each is loaded when somebody first
 * connects it, and every connection gets a server of its own:
 *
 *     '@zentri/memory': async ({ env }) => (await import('./memory')).createMemoryServer(env['MEMORY_FILE_PATH']),
 */
const BUILDERS: Readonly<Partial<Record<BuiltinMcpServerName, BuildServer>>> = {
  /** The first argument is the folder. */
  '@zentri/filesystem': async ({ args, env }) => {
    const { FileSystemServer } = await import('../../ai/tools/filesystem/FileSystemServer')
    return new FileSystemServer(args[0] || env['WORKSPACE_ROOT']).server
  },
}

export async function createInMemoryMcpServer(
  name: string,
  args: readonly string[] = [],
  env: BuiltinServerOptions['env'] = {},
): Promise<Server> {
  // Values of the environment are keys.
  logger.debug(`Creating in-memory MCP server ${name}`, { args, variables: Object.keys(env) })
  const build = Object.hasOwn(BUILDERS, name) ? BUILDERS[name as BuiltinMcpServerName] : undefined
  if (!build) throw new Error(`Unknown in-memory MCP server: ${name}`)
  return build({ args, env })
}
