import type { ToolRegistry } from './ToolRegistry'

/** Whoever runs the MCP servers. Their tools come and go, so requests ask for them as they are. */
export interface McpTools {
  /** The tools that the assistant may use. A server that isn't ready is named: the answer has to do without its tools. */
  resolveAssistantMcpToolIds(
    assistantId: string,
    onMissing?: (serverName: string) => void,
  ): Promise<readonly string[]>
  /** Brings the registry up to date for the servers that have these tools. */
  syncMcpToolsToRegistry(
    registry: ToolRegistry,
    options: { selectedToolIds: ReadonlySet<string> },
  ): Promise<void>
}

let served: McpTools | undefined

/** The owner of the servers says so once; what it gets back takes that back. */
export function serveMcpTools(tools: McpTools): () => void {
  served = tools
  return () => (served = undefined)
}

export const findMcpTools = (): McpTools | undefined => served
