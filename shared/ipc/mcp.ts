import { z } from 'zod'

import type { CreateMcpServer, McpConfigSampleSchema, McpPackageManifest, McpServerRecord } from '../data/mcp'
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

/** A link wants to add these servers. */
export interface McpInstallRequest {
  requestId: string
  servers: CreateMcpServer[]
}

/** `extractDir` is the folder in which the server now lies. */
export type McpPackageUpload =
  | { success: true; data: { manifest: McpPackageManifest; extractDir: string } }
  | { success: false; error: string }

/** A package of the public registry that can be run as a server. */
export interface McpPackage {
  name: string
  description?: string
  version: string
  configSample?: z.infer<typeof McpConfigSampleSchema>
}

/** Services that run MCP servers for people. */
const mcpHosts = ['bailian', 'modelscope'] as const
export type McpHost = (typeof mcpHosts)[number]

export type HostedServers =
  | { state: 'ok'; servers: CreateMcpServer[] }
  | { state: 'unauthorized' }
  | { state: 'error'; details: string }

const host = z.enum(mcpHosts)
const upload = z.strictObject({ buffer: z.instanceof(Uint8Array), fileName: z.string() })
const request = z.strictObject({ requestId: z.string().min(1) })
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
  /** What links want to add; only the main window is told. */
  'mcp.protocol_install.list_pending': defineRoute({
    input: nothing,
    output: z.custom<McpInstallRequest[]>(),
  }),
  'mcp.protocol_install.install': defineRoute({ input: request, output: z.custom<McpServerRecord[]>() }),
  'mcp.protocol_install.cancel': defineRoute({ input: request, output: nothing }),
  'mcp.package.upload_mcpb': defineRoute({ input: upload, output: z.custom<McpPackageUpload>() }),
  'mcp.package.upload_dxt': defineRoute({ input: upload, output: z.custom<McpPackageUpload>() }),
  /** The packages whose names begin with this scope, such as "@modelcontextprotocol". */
  'mcp.package.search': defineRoute({
    input: z.strictObject({ scope: z.string().min(1) }),
    output: z.custom<McpPackage[]>(),
  }),
  'mcp.package.read_description': defineRoute({
    input: z.strictObject({ name: z.string().min(1) }),
    output: z.string().nullable(),
  }),
  /** For the page that edits it; empty when there is none. */
  'mcp.hosted.get_token': defineRoute({ input: z.strictObject({ host }), output: z.string() }),
  'mcp.hosted.save_token': defineRoute({
    input: z.strictObject({ host, token: z.string() }),
    output: nothing,
  }),
  'mcp.hosted.sync': defineRoute({ input: z.strictObject({ host }), output: z.custom<HostedServers>() }),
  /** Ends a running call of a tool; false when there is none of this id. */
  'mcp.tool.abort_call': defineRoute({
    input: z.strictObject({ callId: z.string().min(1) }),
    output: z.boolean(),
  }),
}

export interface McpEvents {
  /** How far a call of a tool has come, from 0 to 1 where the server says what the whole is. */
  'mcp.tool.call_progress': { callId: string; progress: number }
  /** What has happened to a server since the last time; `mcp.server.get_logs` has what was before. */
  'mcp.server.log': { serverId: string; entries: McpServerLogEntry[] }
}
