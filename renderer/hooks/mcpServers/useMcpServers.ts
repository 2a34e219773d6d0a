import type { McpServerRecord } from '@shared/data/mcp'

import { useQuery } from '../dataApi'

const NO_SERVERS: readonly McpServerRecord[] = Object.freeze([])

/** The MCP servers that the user has set up; none while they are read. */
export function useMcpServers({ enabled = true }: { enabled?: boolean } = {}): {
  mcpServers: readonly McpServerRecord[]
} {
  return { mcpServers: useQuery('/mcp-servers', { enabled }).data?.items ?? NO_SERVERS }
}
