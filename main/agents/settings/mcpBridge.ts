import { Server } from '@modelcontextprotocol/sdk/server/index.js'
import {
  CallToolRequestSchema,
  type CallToolResult,
  ListResourcesRequestSchema,
  ListToolsRequestSchema,
  ReadResourceRequestSchema,
  type ReadResourceResult,
} from '@modelcontextprotocol/sdk/types.js'

import type { Agent } from '@shared/data/agent'

import { application } from '../../core/application'
import { PROGRAM_VERSION } from '../../core/program'
import { mcpServerService } from '../../data/mcp/McpServerService'
import type { ToolDescription } from '../claudeCode/AnswerWriter'
import { toRuntimeToolName } from './serverTools'

/**
 * Lets an agent reach one of the person's MCP servers by way of the connection that chats use, too. What is known of its
 * tools comes to `metadata`, by the names under which the program calls them.
 */
export function createMcpBridge(
  { disabledTools = [] }: Pick<Agent, 'disabledTools'>,
  key: string,
  metadata: Map<string, ToolDescription>,
): Server {
  const record = mcpServerService.findByIdOrName(key)
  if (!record) throw new Error(`MCP server not found: ${key}`)
  const { id: serverId, name } = record
  const runtime = application.get('McpRuntimeService')
  const catalog = application.get('McpCatalogService')
  const server = new Server(
    { name, version: PROGRAM_VERSION },
    { capabilities: { tools: { listChanged: true }, resources: {} } },
  )
  const listTools = () => {
    const tools = catalog.listTools(serverId).filter(({ id }) => !disabledTools.includes(id))
    for (const { name, description, serverName } of tools) {
      const about = { type: 'mcp' as const, name, description, serverId, serverName }
      metadata.set(toRuntimeToolName(key, name), about)
    }
    return tools
  }
  // What is known by now: one slow server must not hold up the first answer. The rest is told when it comes.
  server.setRequestHandler(ListToolsRequestSchema, () => ({
    tools: listTools().map(({ name, description, inputSchema }) => ({
      name,
      description,
      inputSchema: inputSchema as { type: 'object' },
    })),
  }))
  server.setRequestHandler(CallToolRequestSchema, async ({ params }, { signal }) => {
    const callId = crypto.randomUUID()
    const abort = () => void runtime.abortTool(callId)
    signal.throwIfAborted()
    signal.addEventListener('abort', abort, { once: true })
    try {
      const { name, arguments: args } = params
      return (await runtime.callTool({ serverId, name, args, callId })) as CallToolResult
    } finally {
      signal.removeEventListener('abort', abort)
    }
  })
  server.setRequestHandler(ListResourcesRequestSchema, async () => ({
    resources: (await runtime.listResources(serverId)) as never,
  }))
  server.setRequestHandler(ReadResourceRequestSchema, async ({ params: { uri } }) => ({
    contents: (await runtime.getResource({ serverId, uri })).contents.map(toSdkResourceContents),
  }))
  const updates = catalog.onToolsCacheUpdated(({ serverId: id }) => {
    if (id !== serverId) return
    // Between two programs nobody listens.
    server.sendToolListChanged().catch(() => {})
  })
  server.onclose = () => updates.dispose()
  return server
}

/** What else our own records add to them is not for the agent. */
function toSdkResourceContents({
  uri,
  mimeType,
  ...content
}: ReadResourceResult['contents'][number]): ReadResourceResult['contents'][number] {
  const about = { uri, ...(mimeType && { mimeType }) }
  if ('text' in content && typeof content.text === 'string') return { ...about, text: content.text }
  if ('blob' in content && typeof content.blob === 'string') return { ...about, blob: content.blob }
  return { ...about, text: '' }
}
