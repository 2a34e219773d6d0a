import { jsonSchema, type Tool } from 'ai'

import { mcpCallId } from '@shared/ai/toolNames'
import { isMcpToolForcePromptBySource, type McpServerRecord } from '@shared/data/mcp'
import { isRecord } from '@shared/utils/isRecord'

import { mcpServerService } from '../../../data/mcp/McpServerService'
import { getToolCallContext } from '../requestContext'
import type { ToolEntry } from '../ToolRegistry'

/** One tool as the catalogue of the servers lists it. */
export interface McpToolRecord {
  /** How a model calls it: "mcp__server__tool". */
  id: string
  /** How its server calls it. */
  name: string
  description?: string
  inputSchema: object
  serverId: string
  serverName: string
}

export interface McpCallResult {
  content?: unknown
  isError?: boolean
  [field: string]: unknown
}

export interface McpCaller {
  callTool(call: { serverId: string; name: string; args: unknown; callId: string }): Promise<McpCallResult>
  /** Ends a running call; false when there is none of this id. */
  abortTool(callId: string): unknown
}

export const toEntry = (tool: McpToolRecord, server: McpServerRecord, caller: McpCaller): ToolEntry => {
  const asksUser = isMcpToolForcePromptBySource(server, tool)
  return {
    name: tool.id,
    namespace: `mcp:${server.name}`,
    // For lists, which are long enough with a line each. People and models know a tool by the name that its server gives it.
    description: [tool.name, tool.description?.trim().split('\n', 1)[0]].filter(Boolean).join(': '),
    // A tool that is called by way of another can't ask.
    defer: asksUser ? 'never' : 'auto',
    tool: createMcpTool(tool, asksUser, caller),
    applies: ({ mcpToolIds }) => mcpToolIds.has(tool.id),
  }
}

function createMcpTool(record: McpToolRecord, asksUser: boolean, caller: McpCaller): Tool {
  const { name, serverId, serverName } = record
  // Models call it by another name, which tells people less.
  const metadata = { type: 'mcp', name, serverId, serverName }
  return {
    metadata,
    description: record.description || name,
    inputSchema: jsonSchema(record.inputSchema),
    needsApproval: () => asksUser,
    async execute(args: unknown, options) {
      const server = mcpServerService.list({ isActive: true }).items.find(({ id }) => id === serverId)
      if (!server) throw new Error(`MCP server ${serverId} is not active or no longer registered`)
      const { requestId, abortSignal } = getToolCallContext(options).request
      const callId = mcpCallId(requestId, options.toolCallId)
      const abort = () => void caller.abortTool(callId)
      abortSignal?.throwIfAborted()
      abortSignal?.addEventListener('abort', abort, { once: true })
      try {
        const result = await caller.callTool({ serverId, name, args, callId })
        if (result.isError) throw new Error(mcpResultToTextSummary(result) || 'MCP tool call failed')
        return { ...result, metadata }
      } finally {
        abortSignal?.removeEventListener('abort', abort)
      }
    },
    toModelOutput: ({ output }) => ({ type: 'text', value: mcpResultToTextSummary(output) }),
  }
}

/** What a model reads of a result. Pictures and files are for the user. */
export function mcpResultToTextSummary(result: unknown): string {
  const content = isRecord(result) ? result['content'] : undefined
  return Array.isArray(content) ? content.map(summarize).join('\n') : (JSON.stringify(result) ?? '')
}

function summarize(item: unknown): string {
  const { type, text, mimeType, resource } = isRecord(item) ? item : {}
  const word = (value: unknown, fallback: string) => (typeof value === 'string' && value) || fallback
  if (type === 'text') return word(text, '')
  if (type === 'image') return `[Image: ${word(mimeType, 'image/png')}, delivered to user]`
  if (type === 'audio') return `[Audio: ${word(mimeType, 'audio/mp3')}, delivered to user]`
  if (type !== 'resource' || !isRecord(resource)) return JSON.stringify(item)
  if (!resource['blob']) return word(resource['text'], JSON.stringify(item))
  const kind = word(resource['mimeType'], 'application/octet-stream')
  return `[Resource: ${kind}, uri=${word(resource['uri'], 'unknown')}, delivered to user]`
}
