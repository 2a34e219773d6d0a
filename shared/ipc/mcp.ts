import { z } from 'zod'

import { defineRoute, nothing } from './define'

/** Something that happened to a server. */
export interface McpServerLogEntry {
  /** Milliseconds since 1970. */
  timestamp: number
  /** "stderr" and "stdout" for what its process has printed. */
  level: string
  message: string
  /** Without secrets. */
  data?: unknown
  source?: string
}

export interface McpPrompt {
  id: string
  name: string
  title?: string
  description?: string
  arguments?: { name: string; description?: string; required?: boolean }[]
  serverId: string
  serverName: string
}

export interface McpResource {
  uri: string
  name: string
  title?: string
  description?: string
  mimeType?: string
  size?: number
  serverId: string
  serverName: string
}

const server = z.strictObject({ serverId: z.string().min(1) })

/** The MCP servers at work. Their records have paths of the data API; status and tools stand in the shared cache. */
export const mcpRoutes = {
  /** Before its record is deleted: ends the server and removes what it has stored. */
  'mcp.server.remove': defineRoute({ input: server, output: nothing }),
  'mcp.server.restart': defineRoute({ input: server, output: nothing }),
  'mcp.server.stop': defineRoute({ input: server, output: nothing }),
  'mcp.server.refresh_tools': defineRoute({ input: server, output: nothing }),
  'mcp.server.list_prompts': defineRoute({ input: server, output: z.custom<McpPrompt[]>() }),
  'mcp.server.list_resources': defineRoute({ input: server, output: z.custom<McpResource[]>() }),
  'mcp.server.check_connectivity': defineRoute({ input: server, output: z.boolean() }),
  'mcp.server.get_version': defineRoute({ input: server, output: z.string().nullable() }),
  'mcp.server.get_logs': defineRoute({ input: server, output: z.custom<McpServerLogEntry[]>() }),
  /** Ends a running call of a tool; false when there is none of this id. */
  'mcp.tool.abort_call': defineRoute({
    input: z.strictObject({ callId: z.string().min(1) }),
    output: z.boolean(),
  }),
}

export interface McpEvents {
  /** How far a call of a tool has come, from 0 to 1 where the server says what the whole is. */
  'mcp.tool.call_progress': { callId: string; progress: number }
}
