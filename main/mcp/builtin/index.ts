import type { Server } from '@modelcontextprotocol/sdk/server/index.js'

import type { BuiltinMcpServerName } from '@shared/data/mcp/builtinServers'

import { loggerService } from '../../core/logger'

const logger = loggerService.withContext('McpFactory')

/** What the record of a server says about it. */
interface BuiltinServerOptions {
  args: readonly string[]
  env: Readonly<Record<string, string | undefined>>
}

type BuildServer = (options: BuiltinServerOptions) => Server | Promise<Server>

/**
 * The servers that run in this process, by the names that their records bear. Each is loaded when somebody first
 * connects it, and every connection gets a server of its own. An address in the environment leads to a service in
 * another place than usual.
 */
const BUILDERS: Readonly<Partial<Record<BuiltinMcpServerName, BuildServer>>> = {
  '@zentri/memory': async ({ env }) => {
    const { MemoryServer } = await import('./memory/MemoryServer')
    return new MemoryServer(env['MEMORY_FILE_PATH']).server
  },
  '@zentri/sequential-thinking': async () => {
    const { ThinkingServer } = await import('./SequentialThinkingServer')
    return new ThinkingServer().server
  },
  '@zentri/brave-search': async ({ env }) => {
    const { BraveSearchServer } = await import('./BraveSearchServer')
    return new BraveSearchServer(env['BRAVE_API_KEY'], env['BRAVE_API_HOST']).server
  },
  '@zentri/fetch': async () => (await import('./FetchServer')).createFetchServer(),
  /** The first argument is the folder. */
  '@zentri/filesystem': async ({ args, env }) => {
    const { FileSystemServer } = await import('../../ai/tools/filesystem/FileSystemServer')
    return new FileSystemServer(args[0] || env['WORKSPACE_ROOT']).server
  },
  '@zentri/dify-knowledge': async ({ args, env }) => {
    const { DifyKnowledgeServer } = await import('./DifyKnowledgeServer')
    return new DifyKnowledgeServer(env['DIFY_KEY'], args).server
  },
  '@zentri/python': async () => new (await import('./PythonServer')).PythonServer().server,
  '@zentri/didi-mcp': async ({ env }) => {
    const { DiDiMcpServer } = await import('./DiDiMcpServer')
    return new DiDiMcpServer(env['DIDI_API_KEY'], env['DIDI_API_URL']).server
  },
  '@zentri/browser': async () => new (await import('./browser/BrowserServer')).BrowserServer().server,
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
