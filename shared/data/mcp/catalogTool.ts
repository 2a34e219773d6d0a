/** A tool as the catalogue lists it: as its server describes it, and how models call it. */
export interface McpCatalogTool {
  /** How a model calls it: "mcp__server__tool". */
  id: string
  /** How its server calls it. */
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
