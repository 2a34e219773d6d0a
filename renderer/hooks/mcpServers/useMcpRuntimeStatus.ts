import type { SharedCacheSchema } from '@shared/data/cache'
import type { McpServerRecord } from '@shared/data/mcp'

import { useSharedCacheSelector } from '../useCache'

export type McpRuntimeStatus = SharedCacheSchema[`mcp.status.${string}`]

const UNKNOWN = {
  active: { state: 'connecting', lastCheckedAt: 0 },
  inactive: { state: 'disabled', lastCheckedAt: 0 },
} as const satisfies Record<string, McpRuntimeStatus>

type Server = Pick<McpServerRecord, 'id' | 'isActive'>

const readStatus = (status: McpRuntimeStatus | undefined, isActive: boolean): McpRuntimeStatus =>
  status ?? UNKNOWN[isActive ? 'active' : 'inactive']

/** Connection status of an MCP server, as the main process reports it. */
export const useMcpRuntimeStatus = ({ id, isActive }: Server): McpRuntimeStatus =>
  useSharedCacheSelector([`mcp.status.${id}`], ([status]) => readStatus(status, isActive))
