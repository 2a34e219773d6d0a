/** An MCP tool in the catalogue: the server's description of it, and the name under which models call it. */
export interface McpCatalogTool {
  /** The name under which models call it: "mcp__server__tool". */
  id: string
  /** The name that its server gives it. */
  name: string
  description?: string
  inputSchema: JsonSchemaObject
  outputSchema?: JsonSchemaObject
  serverId: string
  serverName: string
  type: 'mcp'
  [field: string]: unknown
}

interface JsonSchemaObject {
  type: 'object'
  properties?: Record<string, unknown>
  required?: string[]
  [field: string]: unknown
}
