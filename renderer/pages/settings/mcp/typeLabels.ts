import type { McpServerType } from '@shared/data/mcp'

export const typeLabelKeys: Record<McpServerType, string> = {
  stdio: 'settings.mcp.type.stdio',
  streamableHttp: 'settings.mcp.type.streamable_http',
  sse: 'settings.mcp.type.sse',
  inMemory: 'settings.mcp.type.in_memory',
}
