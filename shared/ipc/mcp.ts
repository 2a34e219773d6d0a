import { z } from 'zod'

import type { CreateMcpServer, McpConfigSampleSchema, McpPackageManifest, McpServerRecord } from '../data/mcp'
import { defineRoute, nothing } from './define'

/** An entry in the log of an MCP server. */
export interface McpServerLogEntry {
  /** Milliseconds since 1970. */
  timestamp: number
  /** "stderr" and "stdout" for the output of the server's process. */
  level: string
  message: string
  /** Secrets are removed. */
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

/** Servers that a link wants to add, until the user decides. */
export interface McpInstallRequest {
  requestId: string
  servers: CreateMcpServer[]
}

/** `extractDir` is the folder to which the package was extracted. */
export type McpPackageUpload =
  | { success: true; data: { manifest: McpPackageManifest; extractDir: string } }
  | { success: false; error: string }

/** A package in the public registry that can run as an MCP server. */
export interface McpPackage {
  name: string
  description?: string
  version: string
  configSample?: z.infer<typeof McpConfigSampleSchema>
}

/** Services that host MCP servers. */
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

/** Operations on MCP servers. The data API has their records, the shared cache their status and tools. */
export const mcpRoutes = {
  /** Stops the server and deletes what it has stored; called before its record is deleted. */
  'mcp.server.remove': defineRoute({ input: server, output: nothing }),
  'mcp.server.restart': defineRoute({ input: server, output: nothing }),
  'mcp.server.stop': defineRoute({ input: server, output: nothing }),
  'mcp.server.refresh_tools': defineRoute({ input: server, output: nothing }),
  'mcp.server.list_prompts': defineRoute({ input: server, output: z.custom<McpPrompt[]>() }),
  'mcp.server.list_resources': defineRoute({ input: server, output: z.custom<McpResource[]>() }),
  'mcp.server.check_connectivity': defineRoute({ input: server, output: z.boolean() }),
  'mcp.server.get_version': defineRoute({ input: server, output: z.string().nullable() }),
  'mcp.server.get_logs': defineRoute({ input: server, output: z.custom<McpServerLogEntry[]>() }),
  /** Servers that links want to add; only the main window receives them. */
  'mcp.protocol_install.list_pending': defineRoute({
    input: nothing,
    output: z.custom<McpInstallRequest[]>(),
  }),
  'mcp.protocol_install.install': defineRoute({ input: request, output: z.custom<McpServerRecord[]>() }),
  'mcp.protocol_install.cancel': defineRoute({ input: request, output: nothing }),
  'mcp.package.upload_mcpb': defineRoute({ input: upload, output: z.custom<McpPackageUpload>() }),
  'mcp.package.upload_dxt': defineRoute({ input: upload, output: z.custom<McpPackageUpload>() }),
  /** Searches for packages in a scope, such as "@modelcontextprotocol". */
  'mcp.package.search': defineRoute({
    input: z.strictObject({ scope: z.string().min(1) }),
    output: z.custom<McpPackage[]>(),
  }),
  'mcp.package.read_description': defineRoute({
    input: z.strictObject({ name: z.string().min(1) }),
    output: z.string().nullable(),
  }),
  /** Access token for the host, for the page that edits it; empty when there is none. */
  'mcp.hosted.get_token': defineRoute({ input: z.strictObject({ host }), output: z.string() }),
  'mcp.hosted.save_token': defineRoute({
    input: z.strictObject({ host, token: z.string() }),
    output: nothing,
  }),
  'mcp.hosted.sync': defineRoute({ input: z.strictObject({ host }), output: z.custom<HostedServers>() }),
  /** Cancels a running tool call; returns false when there is none with this id. */
  'mcp.tool.abort_call': defineRoute({
    input: z.strictObject({ callId: z.string().min(1) }),
    output: z.boolean(),
  }),
}

export interface McpEvents {
  /** Progress of a tool call, from 0 to 1 where the server reports the total. */
  'mcp.tool.call_progress': { callId: string; progress: number }
  /** New log entries of a server; `mcp.server.get_logs` returns the earlier ones. */
  'mcp.server.log': { serverId: string; entries: McpServerLogEntry[] }
}
